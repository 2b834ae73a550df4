const texts = {
  "ui.common.dismiss": "Dismiss",
  "ui.common.close": "Close",
  "ui.common.clear": "Clear",
  "ui.message.copy": "Copy",
  "ui.scrollView.ariaLabel": "Scrollable content",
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

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
