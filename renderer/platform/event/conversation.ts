// Lets the workbench take over a prompt that is meant for a roundtable, and write notes into the conversation.

import type { ConversationInput, ConversationRecorder } from "#renderer/platform/event/session.ts"
import { sendEvent, sendRequest } from "#renderer/platform/event/window.ts"

let currentRecorder: ConversationRecorder | undefined

export function submitConversationInput(input: ConversationInput) {
  const handled = sendRequest("quorvel:conversation-input", { input })
  return handled ? Promise.resolve(handled) : undefined
}

/** Returns a function that removes the recorder, unless it was replaced meanwhile. */
export function registerConversationRecorder(recorder: ConversationRecorder) {
  currentRecorder = recorder
  sendEvent("quorvel:conversation-recorder", recorder)
  return () => {
    if (currentRecorder !== recorder) return
    currentRecorder = undefined
    sendEvent("quorvel:conversation-recorder-remove", recorder)
  }
}
