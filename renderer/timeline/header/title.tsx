// The title of the conversation, which can be edited in place.

import { createSignal, onMount, Show } from "solid-js"
import { InlineInput } from "#renderer/kit/control/field/inline-input.tsx"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSDK } from "#renderer/sync/sdk.ts"
import { formatServerError } from "#renderer/sync/server/error.ts"
import { sessionTitle } from "#renderer/sync/session/title.ts"
import { useSync } from "#renderer/sync/sync.ts"

type TitleEditor = ReturnType<typeof createTitleEditor>

export function createTitleEditor(sessionID: () => string) {
  const sdk = useSDK()
  const sync = useSync()
  const { t } = useLanguage()
  const label = () => sessionTitle(sync().data.info[sessionID()]?.title) ?? t("command.session.new")
  /** Undefined while the editor is closed. */
  const [draft, setDraft] = createSignal<string>()
  const [isSaving, setSaving] = createSignal(false)
  const close = () => void setDraft(undefined)

  async function save() {
    const id = sessionID()
    const title = draft()?.trim()
    if (isSaving()) return
    if (!title || title === label()) return close()
    setSaving(true)
    try {
      await sdk().api.session.rename({ sessionID: id, title })
      // Updates the store at once: until the server's event arrives, the old title would show again.
      sync().session.update(({ info }) => info[id] && Object.assign(info[id], { title }))
      close()
    } catch (error) {
      showToast({ variant: "error", title: t("session.rename.failed.title"), description: formatServerError(error, t) })
    } finally {
      setSaving(false)
    }
  }

  return { label, draft, setDraft, isSaving, open: () => void setDraft(label()), close, save }
}

export function SessionTitle(props: { editor: TitleEditor }) {
  const { t } = useLanguage()
  let button: HTMLButtonElement | undefined

  async function handleKey(event: KeyboardEvent) {
    event.stopPropagation()
    if (isComposing(event) || (event.key !== "Enter" && event.key !== "Escape")) return
    event.preventDefault()
    if (event.key === "Enter") await props.editor.save()
    else props.editor.close()
    if (document.activeElement === document.body) button?.focus({ preventScroll: true })
  }

  function takeFocus(input: HTMLInputElement) {
    onMount(() => {
      input.focus({ preventScroll: true })
      input.select()
    })
  }

  return (
    <h1 data-slot="session-title">
      <Show
        when={props.editor.draft() !== undefined}
        fallback={
          <button ref={button} type="button" title={props.editor.label()} onClick={() => props.editor.open()}>
            {props.editor.label()}
          </button>
        }
      >
        {/* Read-only instead of disabled, so that the field keeps the focus if saving fails. */}
        <InlineInput
          ref={takeFocus}
          data-slot="session-title-child"
          aria-label={t("session.rename.label")}
          value={props.editor.draft() ?? ""}
          readOnly={props.editor.isSaving()}
          onInput={(event) => props.editor.setDraft(event.currentTarget.value)}
          on:keydown={handleKey}
          onBlur={() => void props.editor.save()}
        />
      </Show>
    </h1>
  )
}
