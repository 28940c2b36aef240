/*
 * Defines the error returned by each resume after the first.
 */
#include "AsyncVanto/PendingTask.h"

namespace kestovane {

const platform::Error PendingTaskError::continuationResumedMoreThanOneTime{"continuation resumed more than one time"};

} // namespace kestovane
