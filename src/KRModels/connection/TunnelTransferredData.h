#pragma once

#include "coding/Record.h"

#include <cstdint>
#include <memory>
#include <string>

namespace kestovane {

/// The byte counters of a session. The totals outlive a restart of the counters: what was counted before is archived.
struct TunnelTransferredData {
    std::int64_t rxData = 0; // received, as last read
    std::int64_t txData = 0; // sent
    std::int64_t txArchivedData = 0;
    std::int64_t rxArchivedData = 0;
    /// The reading that the session began with; its last readings are taken off the totals.
    std::shared_ptr<TunnelTransferredData> initialInterfaceTransferredData;
    CODING_RECORD(TunnelTransferredData, rxData, txData, txArchivedData, rxArchivedData,
                  initialInterfaceTransferredData)

    TunnelTransferredData() = default;
    TunnelTransferredData(std::int64_t rxData, std::int64_t txData) : rxData(rxData), txData(txData) {}
    TunnelTransferredData(const TunnelTransferredData&) = default;
    TunnelTransferredData& operator=(const TunnelTransferredData&) = default;
    ~TunnelTransferredData();

    std::int64_t getTotalRxData() const;
    std::int64_t getTotalTxData() const;
    // "1.5 MB"
    std::string getDownloadDataString() const;
    std::string getUploadDataString() const;
};

} // namespace kestovane
