// The page's modal dialogs. The stack supplies root, overlay and layer; a dialog renders only its frame.

import { Dialog as Base } from "@kobalte/core/dialog"
import {
  type Accessor,
  createContext,
  createEffect,
  createRoot,
  createSignal,
  For,
  getOwner,
  type JSX,
  onCleanup,
  type Owner,
  type ParentProps,
  startTransition,
  untrack,
  useContext
} from "solid-js"
import { rememberOpener } from "#renderer/kit/dialog/opener.ts"
import { DialogOverlay } from "#renderer/kit/dialog/overlay.tsx"
import { createTypeAhead } from "#renderer/kit/dialog/type-ahead.ts"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import "#renderer/kit/popup/surface.css"
import "./stack.css"

type Render = () => JSX.Element

interface DialogEntry {
  id: string
  layer: number
  node: JSX.Element
  /** The dialog sees the contexts of this owner. */
  owner: Owner
  /** Owns the rendered content, and is disposed with it. */
  root: Owner | null
  closing: Accessor<boolean>
  close: () => void
  dispose: () => void
  returnFocus: () => void
}

/** Gives the closing animation time to finish. */
const removalDelayMs = 100

const Context = createContext<ReturnType<typeof createDialogStack>>()

export function DialogProvider(props: ParentProps) {
  const dialogs = createDialogStack()
  return (
    <Context.Provider value={dialogs}>
      {props.children}
      <div data-component="dialog-stack">
        <For each={dialogs.stack()}>{(entry) => entry.node}</For>
      </div>
    </Context.Provider>
  )
}

export function useDialog() {
  const dialogs = useContext(Context)
  const caller = getOwner()
  const { t } = useI18n()
  if (!dialogs || !caller) throw new Error("useDialog must be used within a DialogProvider")
  const withOwner = (open: typeof dialogs.push) => (render: Render, onClose?: () => void) => {
    return startTransition(() => open(render, dialogs.lastingOwner(caller), onClose))
  }
  const show = withOwner(dialogs.show)

  /**
   * Shows a dialog once its module is loaded, unless `isWanted` returns false then, or the user has pressed Escape,
   * clicked somewhere or opened another one. What is typed meanwhile goes into the dialog's field.
   */
  async function load<Module>(
    modulePromise: Promise<Module>,
    render: (module: Module) => JSX.Element,
    { isWanted = () => true, onClose }: { isWanted?: () => boolean; onClose?: (() => void) | undefined } = {}
  ) {
    const typeAhead = createTypeAhead(t("common.loading"), onClose)
    try {
      const module = await modulePromise
      await typeAhead.waitForComposition()
      if (!typeAhead.isCancelled() && isWanted()) await show(() => render(module), onClose)
      else typeAhead.cancel()
    } catch (error) {
      typeAhead.cancel()
      throw error
    }
  }

  return {
    /** The top dialog, also while it is closing. */
    get active() {
      return dialogs.stack().at(-1)
    },
    /** Replaces all dialogs, without calling their `onClose`. */
    show,
    load,
    push: withOwner(dialogs.push),
    close: () => dialogs.close(),
    /** Removes all dialogs at once, without calling their `onClose`. */
    clear: dialogs.clear
  }
}

function createDialogStack() {
  const [stack, setStack] = createSignal<readonly DialogEntry[]>([])
  /** While the next page loads in a transition, reading the signal misses dialogs that were opened since. */
  let entries: readonly DialogEntry[] = []
  const setEntries = (next: readonly DialogEntry[]) => setStack((entries = next))

  /** A dialog that was opened from another one can outlive it, so it gets the owner that the first one had. */
  function lastingOwner(caller: Owner) {
    for (let owner: Owner | null = caller; owner; owner = owner.owner) {
      const opener = entries.find(({ root }) => root === owner)
      if (opener) return opener.owner
    }
    return caller
  }

  function show(render: Render, owner: Owner, onClose?: () => void) {
    const returnFocus = stack()[0]?.returnFocus ?? rememberOpener()
    clear()
    mount(render, owner, onClose, returnFocus)
  }

  function push(render: Render, owner: Owner, onClose?: () => void) {
    const top = stack().at(-1)
    mount(render, owner, onClose, top?.closing() ? top.returnFocus : rememberOpener())
  }

  /** Nothing else closes while the top dialog is closing, so that a double Escape closes only one dialog. */
  const close = (id?: string) =>
    untrack(() => {
      const top = stack().at(-1)
      const target = id === undefined ? top : stack().find((entry) => entry.id === id)
      if (!top?.closing() && !target?.closing()) target?.close()
    })

  function clear() {
    for (const entry of entries) entry.dispose()
    setEntries([])
  }

  function mount(render: Render, owner: Owner, onClose: (() => void) | undefined, returnFocus: () => void) {
    const id = Math.random().toString(36).slice(2)
    const layer = (stack().at(-1)?.layer ?? -1) + 1
    const entry = createRoot((dispose): DialogEntry => {
      const root = getOwner()
      const [closing, setClosing] = createSignal(false)
      let removalTimer: number | undefined
      onCleanup(() => clearTimeout(removalTimer))
      function startClosing() {
        setClosing(true)
        removalTimer = setTimeout(remove, removalDelayMs)
        onClose?.()
      }
      function remove() {
        dispose()
        setEntries(entries.filter((other) => other.id !== id))
        if (document.activeElement === document.body) returnFocus()
      }
      const isTop = () => !stack().some((other) => other.layer > layer)
      const node = <Layer layer={layer} open={!closing()} isTop={isTop()} onClose={() => close(id)} render={render} />
      return { id, layer, node, owner, root, closing, close: startClosing, dispose, returnFocus }
    }, owner)
    setEntries([...entries, entry])
  }

  function closeOnEscape(event: KeyboardEvent) {
    if (event.key !== "Escape") return
    // A controlled dialog lies above the stack and handles its own keys.
    if (document.querySelector('[data-dialog-layer="controlled"]')) return
    // An open select, menu or popover handles this Escape, and what was typed in the dialog stays.
    if (document.querySelector('[data-dialog-layer] [aria-haspopup][aria-expanded="true"]')) return
    // This element handles Escape itself: a form that it closes, or a key capture that it ends.
    if (event.target instanceof Element && event.target.closest("[data-takes-escape]")) return
    event.stopPropagation()
    if (isComposing(event)) return
    event.preventDefault()
    const top = stack().at(-1)
    if (!top || !interceptClose(top.layer)) close()
  }

  createEffect(() => {
    if (stack().length === 0) return
    window.addEventListener("keydown", closeOnEscape, true)
    onCleanup(() => window.removeEventListener("keydown", closeOnEscape, true))
  })
  onCleanup(clear)

  return { stack, show, push, close, clear, lastingOwner }
}

function Layer(props: { layer: number; open: boolean; isTop: boolean; onClose: () => void; render: Render }) {
  const layerStyle = () => ({ "z-index": 50 + 10 * props.layer })
  return (
    // The stack removes it. If it disappeared after its animation, other code could take the focus first.
    <Base
      forceMount
      modal={props.isTop}
      open={props.open}
      onOpenChange={(open) => !open && props.isTop && props.onClose()}
    >
      <Base.Portal>
        <DialogOverlay style={layerStyle()} onDismiss={() => interceptClose(props.layer) || props.onClose()} />
        <div data-dialog-layer={props.layer} style={layerStyle()} on:input={markTyped}>
          {untrack(() => props.render())}
        </div>
      </Base.Portal>
    </Base>
  )
}

const markTyped = ({ target }: Event) =>
  target instanceof Element && target.closest("form")?.toggleAttribute("data-typed", true)

/** If a form was typed in, the first Escape or outside press only focuses the close button, and this returns true. */
function interceptClose(layer: number) {
  const dialog = document.querySelector(`[data-dialog-layer="${layer}"]`)
  const button = dialog?.querySelector<HTMLElement>('[data-slot="dialog-close-button"]')
  if (!button || !dialog?.querySelector("form[data-typed]") || document.activeElement === button) return false
  button.focus()
  return true
}
