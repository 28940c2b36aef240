#include "KRModels/connection/TunnelTransferredData.h"

#include "KRModels/AppFoundation/ByteCount.h"

namespace kestovane {

namespace {

/// Stored counters may hold anything: what does not fit wraps round.
std::int64_t total(std::int64_t reading, std::int64_t archived, std::int64_t baseline) {
    auto sum = static_cast<std::uint64_t>(reading) + static_cast<std::uint64_t>(archived);
    return static_cast<std::int64_t>(sum - static_cast<std::uint64_t>(baseline));
}

} // namespace

TunnelTransferredData::~TunnelTransferredData() {
    // One baseline after the other: a long chain would use up the stack if each released the next.
    auto next = std::move(initialInterfaceTransferredData);
    while (next && next.use_count() == 1) next = std::move(next->initialInterfaceTransferredData);
}

std::int64_t TunnelTransferredData::getTotalRxData() const {
    const auto& baseline = initialInterfaceTransferredData;
    return total(rxData, rxArchivedData, baseline ? baseline->rxData : 0);
}
std::int64_t TunnelTransferredData::getTotalTxData() const {
    const auto& baseline = initialInterfaceTransferredData;
    return total(txData, txArchivedData, baseline ? baseline->txData : 0);
}

std::string TunnelTransferredData::getDownloadDataString() const { return transferredDataText(getTotalRxData()); }
std::string TunnelTransferredData::getUploadDataString() const { return transferredDataText(getTotalTxData()); }

} // namespace kestovane
