#pragma once
// Controls of a user interface as streams: one element, the control itself, for each thing that the user did.

#include "AsyncVanto/AsyncSequence.h"

namespace kestovane {

/// What a button or a slider offers. Called on the main queue only.
class ActionControl {
public:
    virtual ~ActionControl() = default;
    /// Replaces what is called when the control is used; an empty action calls nothing.
    virtual void setAction(platform::Closure action) = 0;
};

/// What a text field offers.
class EditableControl {
public:
    virtual ~EditableControl() = default;
    /// Replaces what is called after each change of the text.
    virtual void setTextObserver(platform::Closure observer) = 0;
};

namespace Controls {

/// The action is in place once the main queue has come to it, and removed there after the stream was released.
/// The stream does not keep the control.
template <std::derived_from<ActionControl> Control>
AsyncStream<std::shared_ptr<Control>> stream(const std::shared_ptr<Control>& control) {
    return AsyncStream<std::shared_ptr<Control>>([&](auto buffer) {
        std::weak_ptr<Control> weak = control;
        auto setAction = [weak](platform::Closure action) {
            platform::Queue::main().async([weak, action = std::move(action)] {
                if (auto control = weak.lock()) control->setAction(action);
            });
        };
        setAction([weak, buffer] { buffer->tryPut(weak.lock()); });
        return std::shared_ptr<void>(nullptr, [setAction](void*) { setAction({}); });
    });
}

/// The observer is set here and now, and removed by the thread that releases the stream.
template <std::derived_from<EditableControl> Control>
AsyncStream<std::shared_ptr<Control>> stream(const std::shared_ptr<Control>& textField) {
    return AsyncStream<std::shared_ptr<Control>>([&](auto buffer) {
        std::weak_ptr<Control> weak = textField;
        textField->setTextObserver([weak, buffer] {
            if (auto control = weak.lock()) buffer->tryPut(control);
        });
        return std::shared_ptr<void>(nullptr, [weak](void*) {
            if (auto control = weak.lock()) control->setTextObserver({});
        });
    });
}

} // namespace Controls

} // namespace kestovane
