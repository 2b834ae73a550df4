/*
 * Renders the tab of a session with its context menu, its field for renaming and its preview. The
 * data comes from `createSessionTab`, and the signals here only hold what is open. Renaming starts
 * from the menu or from the tab itself, and the field reports its result once or more through
 * `closeRename`, which accepts the first report and sends a changed title on to the controller.
 */
import { createSignal, onCleanup, onMount, Show, untrack } from "solid-js"
import { SessionTabAvatar } from "#renderer/app/tabs/session/avatar.tsx"
import { TabPreviewPopover } from "#renderer/app/tabs/session/preview.tsx"
import { createSessionTab } from "#renderer/app/tabs/session/session-tab-controller.ts"
import { Tab, type TabProps } from "#renderer/app/tabs/window-tab.tsx"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { activeEditor, focusEditor } from "#renderer/prompt/composer/handle.ts"
import { type SessionTab, tabHref } from "#renderer/state/tabs/window-tab.ts"

export function TabNavItem(props: TabProps & { tab: SessionTab }) {
  const session = createSessionTab(() => props.tab)
  const { t } = useLanguage()
  const [editing, setEditing] = createSignal(false)
  const [menuOpen, setMenuOpen] = createSignal(false)
  // A signal, because the preview attaches its listeners only once the element exists.
  const [element, setElement] = createSignal<HTMLElement>()

  const openRename = () => !props.dragging && session.canRename() && setEditing(true)

  function closeRename(title: string | undefined) {
    // One renaming can end twice, for example by a press outside and the loss of focus that
    // follows. Only the first end counts, so that a single request is sent.
    if (!editing()) return
    setEditing(false)
    if (title !== undefined) void session.rename(title)
  }

  return (
    <Menu.Context onOpenChange={setMenuOpen}>
      <Menu.Context.Trigger ref={setElement} disabled={editing()}>
        <Tab
          {...props}
          href={tabHref(props.tab)}
          title={session.title()}
          icon={
            <SessionTabAvatar
              server={props.tab.server}
              sessionId={props.tab.sessionId}
              directory={session.directory()}
              project={session.project()}
            />
          }
          editor={
            <Show when={editing()}>
              <RenameField title={session.title()} onClose={closeRename} />
            </Show>
          }
          onRename={openRename}
        />
      </Menu.Context.Trigger>
      <Menu.Context.Portal>
        <Menu.Context.Content>
          <Menu.Item disabled={!session.canRename()} deferSelect onSelect={openRename}>
            {t("common.rename")}
          </Menu.Item>
          <Menu.Item deferSelect onSelect={props.onClose}>
            {t("common.closeTab")}
          </Menu.Item>
        </Menu.Context.Content>
      </Menu.Context.Portal>
      <TabPreviewPopover
        trigger={element()}
        blocked={props.dragging || editing() || menuOpen() || !session.isLoaded()}
        data={session.preview()}
      />
    </Menu.Context>
  )
}

/** `onClose` gets the new title, or undefined if the user has cancelled or hasn't changed it. */
function RenameField(props: { title: string; onClose: (title: string | undefined) => void }) {
  const { t } = useLanguage()
  // The server may change the title meanwhile. This keeps the typed text, and never restores the old title unasked.
  const initial = untrack(() => props.title)
  // Has to be read before `onMount` moves the focus to the field.
  const focusedBefore = document.activeElement
  let field!: HTMLInputElement

  // Compares the text as typed. Trimming and dropping a blank title is left to the controller's
  // `rename`.
  const commit = () => props.onClose(field.value === initial ? undefined : field.value)
  const commitOutside = ({ target }: Event) => target instanceof Node && !field.parentNode?.contains(target) && commit()

  function onKeyDown(event: KeyboardEvent) {
    // While an input method composes text, Enter confirms its suggestion and must not end the
    // renaming.
    if (isComposing(event) || (event.key !== "Enter" && event.key !== "Escape")) return
    event.preventDefault()
    event.stopPropagation()
    // Closes before the focus moves. The other way round, the blur would commit the text, and
    // Escape would save it.
    if (event.key === "Enter") commit()
    else props.onClose(undefined)
    if (focusedBefore instanceof HTMLElement) focusedBefore.focus({ preventScroll: true })
    // Without a focused element, an input method can't be used. The previous one may have been replaced meanwhile.
    if (document.activeElement === document.body) focusEditor(activeEditor())
  }

  onMount(() => {
    field.focus()
    field.select()
    // Listens in the capture phase, so that it also notices presses whose handlers stop the event.
    addEventListener("pointerdown", commitOutside, true)
  })
  // The `true` is needed here too, since a capturing listener is only removed with the same flag.
  onCleanup(() => removeEventListener("pointerdown", commitOutside, true))

  return (
    <input
      ref={field}
      value={initial}
      aria-label={t("session.tab.title")}
      spellcheck={false}
      on:keydown={onKeyDown}
      // Without a `relatedTarget`, the whole window has lost the focus, and the user can continue later.
      onBlur={(event) => event.relatedTarget && commit()}
    />
  )
}
