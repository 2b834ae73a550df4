import { Show } from "solid-js"
import { researchStartURL } from "#common/product.ts"
import { useResearchPanel } from "#renderer/browser/browser-controller.ts"
import { TextInput } from "#renderer/kit/control/field/text-input.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

export function BrowserToolbar() {
  const { t, plural } = useLanguage()
  const { state, update, navigate } = useResearchPanel()
  const runningCount = () => state.page.downloads.filter((item) => item.state === "downloading").length
  const downloadsLabel = () =>
    runningCount() > 0 ? plural("quorvel.browser.downloads.running", runningCount()) : t("quorvel.browser.downloads")

  return (
    <div data-component="research-browser-toolbar">
      <div role="group" aria-label={t("quorvel.browser.navigation")}>
        <ToolButton
          icon="back"
          label={t("quorvel.browser.back")}
          disabled={!state.page.canGoBack}
          onClick={() => navigate("back")}
        />
        <ToolButton
          icon="forward"
          label={t("quorvel.browser.forward")}
          disabled={!state.page.canGoForward}
          onClick={() => navigate("forward")}
        />
        <ToolButton
          icon={state.page.loading ? "close" : "reload"}
          label={t(state.page.loading ? "quorvel.browser.stop" : "quorvel.browser.reload")}
          onClick={() => navigate(state.page.loading ? "stop" : "reload")}
        />
      </div>
      <AddressField />
      <ToolButton
        icon="download"
        label={downloadsLabel()}
        aria-expanded={state.showsDownloads}
        aria-pressed={state.showsDownloads}
        onClick={() => update((draft) => (draft.showsDownloads = !draft.showsDownloads))}
      >
        <Show when={runningCount() > 0}>
          <span data-slot="badge" aria-hidden="true">
            {runningCount()}
          </span>
        </Show>
      </ToolButton>
    </div>
  )
}

const focusInToolbar = (selector: string) =>
  document.querySelector<HTMLElement>(`[data-component="research-browser-toolbar"] ${selector}`)?.focus()

/** Restores the focus after a close button has removed itself. */
export const focusDownloadsButton = () => focusInToolbar("[aria-expanded]")
export const focusAddressField = () => focusInToolbar("input")

function AddressField() {
  const { t, locale } = useLanguage()
  const { state, update, open, editAddress, restoreAddress } = useResearchPanel()
  let field!: HTMLInputElement
  /** Whether the keyboard went from the field to a web page. The field then stays the focused element of this page. */
  let isKeyboardInWebPage = false

  function submit(event: SubmitEvent) {
    event.preventDefault()
    open(state.address)
    // Without the focus, the next click selects the whole address again.
    field.blur()
  }

  function restoreOnEscape(event: KeyboardEvent) {
    if (event.key !== "Escape" || isComposing(event)) return
    event.preventDefault()
    restoreAddress()
  }

  return (
    <form role="search" onSubmit={submit}>
      <TextInput
        ref={field}
        type="search"
        name="research-query"
        data-main-field={flag(state.address === researchStartURL(locale()))}
        autocomplete="off"
        spellcheck={false}
        leadingIcon={<Icon name="search" size="small" />}
        aria-label={t("quorvel.browser.address")}
        placeholder={t("quorvel.browser.address")}
        value={state.address}
        onFocus={() => {
          editAddress(state.address)
          field.select()
        }}
        onBlur={() => {
          isKeyboardInWebPage = document.activeElement === field
          if (state.address.trim()) update((draft) => (draft.isEditing = false))
          else restoreAddress()
        }}
        onClick={() => {
          // The click that brings the keyboard back also puts the cursor into the address, after this event.
          if (isKeyboardInWebPage) setTimeout(() => field.selectionStart === field.selectionEnd && field.select())
          isKeyboardInWebPage = false
        }}
        onKeyDown={(event) => {
          isKeyboardInWebPage = false
          restoreOnEscape(event)
        }}
        onInput={() => editAddress(field.value)}
      />
    </form>
  )
}
