// For this room's tests: the surroundings of an output object, and a host that writes down what it gets.
#pragma once

#include <chrono>
#include <memory>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "core/output/command_resource_maker.h"
#include "core/output/output_ctrl.h"
#include "core/page/api_trace.h"
#include "core/page/page_description.h"
#include "core/params/param_store.h"
#include "core/params/pmi_resource.h"
#include "tests/support/instance_folder.h"
#include "tests/support/stand_in.h"

namespace qxhr {

// A printer with four inks and one image of 64 x 400 pixels at its own resolution. Every printer command is
// the text "c" and its number.
class OutputTestBench {
 public:
  struct Block {
    int32_t stage;
    std::string bytes;
    bool operator==(const Block&) const = default;
  };

  // Writes the commands and print modes to a folder of its own and connects the store to them. No
  // ink module is set here; a test that needs one sets kParamInkModule itself.
  explicit OutputTestBench(const std::vector<ParamIDInfo>& params = {})
      : folder_(Modes(params)), nozzle_map_("nozzlemap"), ink_("ink") {
    // Each command is one literal without parameters, so the bytes alone tell which command was
    // sent.
    std::vector<PrinterCommand> commands;
    for (uint32_t id = 0; id <= kCommandFirstLayer; ++id)
      commands.push_back({id, {{command::Literal("c" + std::to_string(id))}}});
    folder_.Write("commands.bin", WriteCommandResource(commands));

    const std::string modes = folder_.path() + "modes.pmi";
    pmi_.Load(&modes, nullptr);
    store.Connect(&table_, &pmi_);
    const std::vector<PathSetting> paths = {{kParamCommandResource, folder_.path() + "commands.bin"},
                                            {kParamNozzleMapModule, nozzle_map_.path()},
                                            {kParamNozzleMapResource, folder_.path() + "nozzlemap.tdff"}};
    store.Initialize(&paths, {});
    trace.Open(folder_.path() + "log");
    DescribePage();
  }

  // The output object, initialised. Call it after the parameters are set.
  OutputCtrl& Open(int32_t spool_type = QXHR_SPOOL_STAGED) {
    // A second call replaces the output of the first one.
    output_ = CreateOutput(spool_type, store, trace, workers_, page);
    // The host function travels as a bare pointer, so its signature has to fit the spool type:
    // with a stage, with whole bands, or plain bytes. `this` comes back as the first argument of
    // each call.
    void* function = spool_type == QXHR_SPOOL_STAGED ? reinterpret_cast<void*>(TakeStaged)
                     : TakesBands(spool_type)        ? reinterpret_cast<void*>(TakeBand)
                                                     : reinterpret_cast<void*>(Take);
    // Kept in a field because the caller gets the output itself, also when Initialize failed.
    open_result = output_->Initialize(function, this);
    return *output_;
  }

  Result StartPage() {
    // Read anew for each page, so a test can change the number of threads between pages.
    workers_.SetCount(store.IntOr(kParamThreadCount, 1));
    return output_->StartPage(page, inks, planes);
  }

  // `lines` lines of line_bytes bytes an ink, all `byte`.
  Result SendBand(int32_t first_line, int32_t lines, uint8_t byte = 0x11) {
    // The planes lie one behind the other. Four inks, eight lines and one byte a line make 32
    // bytes, with inkOffset 8 and outputLineSize 4. The next call overwrites the buffer, so an
    // output that kept a pointer instead of the rows would send wrong bytes.
    rows_.assign(static_cast<size_t>(lines * line_bytes) * inks.size(), byte);
    BandBufferList band;
    band.first_line = first_line;
    band.line_count = lines;
    band.ResizeGroupBuffers(1, 1, layers);
    // All layers share the same rows; only the layer number that the host gets tells them apart.
    for (BandLayer& layer : band.layers) {
      HTIF_DO_OUTPUT& record = layer.groups[0];
      record.outputData = rows_.data();
      record.inkNum = static_cast<int32_t>(inks.size());
      record.outputLineNum = lines;
      record.outputLineSize = record.inkNum * line_bytes;
      record.inkOffset = lines * line_bytes;
    }
    return output_->OutputBand(band, inks);
  }

  // What the host got since the last call; blocks of halftone data as "data".
  std::vector<Block> Taken() {
    // Swapping in an empty list makes each call report only what is new.
    std::vector<Block> blocks = std::exchange(taken, {});
    for (Block& block : blocks)
      if (block.bytes.starts_with("\x1bi")) block.bytes = "data";
    return blocks;
  }

  StandIn& nozzle_map() { return nozzle_map_; }
  StandIn& ink() { return ink_; }
  const InstanceFolder& folder() const { return folder_; }

  CPRTInfoSet store;
  ApiTrace trace;
  HSCtrl page;
  std::vector<int32_t> inks = {200, 201, 202, 203};
  std::vector<uint8_t> planes = {0, 1, 2, 3};
  size_t layers = 1;  // of a band
  int32_t line_bytes = 1;
  Result open_result = 0;

  std::vector<Block> taken;            // by the host; its band function notes the layer as stage
  std::string refuse;                  // the host refuses a block that begins so
  std::chrono::milliseconds delay{0};  // that it takes over each block

 private:
  // Static, because it runs for the first member's initialiser, when the other members don't exist
  // yet. The caller's parameters are defined last.
  static PrintModeFile Modes(const std::vector<ParamIDInfo>& params) {
    PrintModeFile file = SmallestPrintModeFile();
    for (const int32_t id : {kParamDotCountMode, kParamPageEndState, kParamInkAmountKeepPages,
                             kParamHeadCount, kParamStackedLayerCount, kParamPageWidthDots, kParamPrintUnit})
      file.Define(IntParam(id, 0));
    for (const int32_t id : {kParamJobInkAmountData, kParamPrintInkDropletSize, kParamJobInkOrder})
      file.Define(IntsParam(id, {}));
    file.Define(BytesParam(kParamJobDotCountValue));
    file.Define(BytesParam(kParamJobRawDotCount));
    for (const ParamIDInfo& param : params) file.Define(param);
    return file;
  }

  void DescribePage() {
    IMAGE_INFO image{720, 720, 64, 400, QXHR_DATA_RGB, 1, nullptr, 3};
    int32_t rgb = QXHR_CH_RGB;
    image.p_data_ch_code = &rgb;
    page.store = &store;
    page.image_count = page.conversion_count = page.group_count = page.base.out_group_info_num = 1;
    page.images[0] = image;
    // Every list has the inks in the order of `inks`, so plane 0 belongs to ink 200 and plane 3 to
    // ink 203.
    for (CodeList* list : {&page.all_inks, &page.mode_inks, &page.ht_out_inks, &page.group_codes[0]})
      for (const int32_t ink : inks) list->Append(ink);
    page.AimPointers();
  }

  // Answers 1 for a block taken and 0 for one refused. A refused block leaves no trace in the
  // record, so a block that is sent again appears once. The delay comes first and slows refusals
  // as well.
  int32_t Note(const uint8_t* data, uint32_t length, int32_t stage) {
    std::this_thread::sleep_for(delay);
    std::string bytes(data, data + length);
    if (!refuse.empty() && bytes.starts_with(refuse)) return 0;
    taken.push_back({stage, std::move(bytes)});
    return 1;
  }
  static int32_t TakeStaged(void* bench, const uint8_t* data, uint32_t length, int32_t stage) {
    return static_cast<OutputTestBench*>(bench)->Note(data, length, stage);
  }
  // This function is told no stage, so its blocks are noted with stage 0.
  static int32_t Take(void* bench, const uint8_t* data, uint32_t length) {
    return static_cast<OutputTestBench*>(bench)->Note(data, length, 0);
  }
  static int32_t TakeBand(void* bench, uint8_t** planes, int32_t ink_num, const int32_t*, const QxhrRect*,
                          int32_t, int32_t, int32_t layer) {
    // Keeps only the first byte of each plane: four inks of a default band give four bytes of
    // 0x11. That is enough to tell which planes arrived and in what order.
    std::vector<uint8_t> first_bytes;
    for (int32_t i = 0; i < ink_num; ++i) first_bytes.push_back(planes[i][0]);
    return static_cast<OutputTestBench*>(bench)->Note(first_bytes.data(), static_cast<uint32_t>(ink_num),
                                                      layer);
  }

  InstanceFolder folder_;
  StandIn nozzle_map_;
  StandIn ink_;
  PmiResource pmi_;
  ParamTable table_;
  Workers workers_;
  std::vector<uint8_t> rows_;
  // Declared last and so destroyed first: the output holds references to the store, trace, workers
  // and page, which have to outlive it.
  std::unique_ptr<OutputCtrl> output_;
};

}  // namespace qxhr
