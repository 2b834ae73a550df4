/**
 * Holds the kit's English texts and adds their keys to the shared `Texts` interface. The Chinese
 * files beside it are checked against the type of this object, so a key that is renamed here must
 * be renamed there too.
 */
const texts = {
  "ui.common.dismiss": "Dismiss",
  "ui.common.close": "Close",
  "ui.common.clear": "Clear",
  "ui.message.copy": "Copy",
  "ui.scrollView.ariaLabel": "Scrollable content",
  "common.key.ctrl": "Ctrl",
  "common.key.alt": "Alt",
  "common.key.shift": "Shift",
  "common.key.meta": "Meta",
  "common.key.backspace": "Backspace",
  "common.key.delete": "Delete",
  "common.key.end": "End",
  "common.key.enter": "Enter",
  "common.key.esc": "Esc",
  "common.key.home": "Home",
  "common.key.insert": "Insert",
  "common.key.pageDown": "Page Down",
  "common.key.pageUp": "Page Up",
  "common.key.space": "Space",
  "common.key.tab": "Tab",
  "common.cancel": "Cancel",
  "common.close": "Close",
  "common.save": "Save",
  "common.saving": "Saving…",
  "common.delete": "Delete",
  "common.rename": "Rename",
  "common.retry": "Try again",
  "common.loading": "Loading…",
  "common.open": "Open",
  "common.edit": "Edit",
  "common.default": "Default",
  "common.dismiss": "Dismiss",
  "common.requestFailed": "Request failed",
  "common.moreOptions": "More options",
  "common.goBack": "Go back"
} as const
export default texts

/**
 * The interface merges with the one in that module, so a new key above is known to the types
 * without being listed again. This has no effect at run time.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
