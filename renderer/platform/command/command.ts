// The page's commands: what menus, the palette, slash words and shortcut keys can run.

import { type Accessor, createEffect, createMemo, onCleanup, untrack } from "solid-js"
import { isComposing } from "#renderer/kit/keyboard.ts"
import type { TextKey } from "#renderer/kit/language/texts.ts"
import { createRegistry } from "#renderer/kit/registry.ts"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { formatKeybind, formatKeybindParts, matchKeybind, parseKeybind } from "#renderer/platform/command/keybind.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"

type CommandSource = "slash" | "palette" | "keybind"

/** The part of a command that stays known while the command isn't registered. */
interface CommandDescription {
  id: string
  title: string
  category?: string | undefined
  description?: string | undefined
  keybind?: string | undefined
  /** The word that runs the command in the message box, after a slash. */
  slash?: string | undefined
  /** Not listed in the palette or the shortcut settings. */
  hidden?: boolean | undefined
}

export interface CommandOption extends CommandDescription {
  disabled?: boolean | undefined
  /** Changes files or a conversation. The palette highlights it by itself only if its name is being typed. */
  consequential?: boolean | undefined
  onSelect?: (source?: CommandSource) => unknown
  /** Previews the effect while the palette highlights the command. Can return a function that undoes it. */
  onHighlight?: () => (() => void) | void
}

export type Commands = ReturnType<typeof createCommands>
type CommandList = Accessor<readonly CommandOption[]>

export const PALETTE_ID = "command.palette"
export const DEFAULT_PALETTE_KEYBIND = "mod+shift+p"

export const { provider: CommandProvider, use: useCommand } = createSimpleContext({
  name: "Command",
  init: createCommands
})

export const commandPaletteOptions = (options: readonly CommandOption[]) =>
  options.filter((option) => !option.hidden && !option.disabled)

function createCommands() {
  const { t } = useLanguage()
  const settings = useSettings()
  const [lists, addList] = createRegistry<CommandList>()
  let keybindsEnabled = true

  const registeredOptions = createMemo(() => lists().flatMap((list) => list()))
  const byID = createMemo(() => {
    const options = new Map<string, CommandOption>()
    for (const option of registeredOptions())
      if (!option.disabled || !options.has(option.id)) options.set(option.id, option)
    return options
  })
  const options = createMemo(() => [...byID().values()])
  const knownCommands = createMemo<ReadonlyMap<string, CommandDescription>>(
    (known) => new Map([...known, ...options().map((option) => [option.id, describe(option)] as const)]),
    new Map()
  )
  const rememberedCommands = useRememberedCommands(() => options())

  const effectiveKeybind = (id: string, option = byID().get(id)) =>
    settings.keybinds.get(id) ?? (option ?? knownCommands().get(id))?.keybind ?? defaultKeybind(option)

  /** Registers a list of commands until the calling owner is disposed. It follows its signals in place. */
  function register(...args: [list: CommandList] | [group: string, list: CommandList]) {
    addList(createMemo(args.length === 1 ? args[0] : args[1]))
  }

  function runShortcut(event: KeyboardEvent) {
    if (!keybindsEnabled || belongsElsewhere(event)) return
    for (const option of registeredOptions().toReversed()) {
      if (option.disabled || !matchKeybind(parseKeybind(effectiveKeybind(option.id, option)), event)) continue
      event.preventDefault()
      return void run(option, "keybind")
    }
  }
  document.addEventListener("keydown", runShortcut)
  onCleanup(() => document.removeEventListener("keydown", runShortcut))

  return {
    register,
    /** One command per id: of several, the enabled one that was registered last. */
    get options() {
      return options()
    },
    /** Every command that was registered so far, on this page or an earlier one. */
    get catalog() {
      const all = new Map<string, CommandDescription>(rememberedCommands().map((command) => [command.id, command]))
      for (const [id, command] of knownCommands()) {
        // The title of a command that is no longer registered may be in an earlier language.
        const title = (byID().has(id) ? undefined : all.get(id)?.title) ?? command.title
        if (!command.hidden || !all.has(id)) all.set(id, { ...command, title })
      }
      return [...all.values()]
    },
    trigger: (id: string, source?: CommandSource) => untrack(() => void run(byID().get(id), source)),
    keybind: (id: string) => formatKeybind(effectiveKeybind(id), t),
    keybindParts: (id: string) => formatKeybindParts(effectiveKeybind(id), t),
    /** Shortcuts are off while a new one is being recorded. */
    keybinds: (enabled: boolean) => void (keybindsEnabled = enabled)
  }
}

const describe = ({ disabled, onSelect, onHighlight, ...description }: CommandOption): CommandDescription => description

const defaultKeybind = (option?: CommandOption) => (option?.id === PALETTE_ID ? DEFAULT_PALETTE_KEYBIND : undefined)

async function run(option: CommandOption | undefined, source: CommandSource | undefined) {
  if (!option || option.disabled) return
  try {
    await option.onSelect?.(source)
  } catch (error) {
    console.error(`The command "${option.id}" failed`, error)
  }
}

const OPEN_DIALOG = '[data-dialog-layer] [role="dialog"][data-expanded]'

/** Whether the key belongs to an input method, another control, an open dialog, or text that is being typed. */
function belongsElsewhere(event: KeyboardEvent) {
  if (event.defaultPrevented || isComposing(event)) return true
  // Windows reports AltGr, which types characters, as Ctrl and Alt.
  if (event.ctrlKey && event.getModifierState?.("AltGraph")) return true
  const [target] = event.composedPath()
  if (!(target instanceof HTMLElement)) return false
  // Shortcuts must not reach the page behind a dialog, even from the dialog's menus, which are outside it.
  if (target.closest("[data-dialog-layer]") || document.querySelector(OPEN_DIALOG)) return true
  const typing = target.isContentEditable || target.matches("input, textarea, select")
  return typing && !event.ctrlKey && !event.metaKey && !event.altKey && !/^F\d+$/.test(event.key)
}

interface RememberedCommand {
  title: string
  /** The key of the title, with which it can be shown in another language. */
  text?: TextKey | undefined
  keybind: string
}

interface StoredCommands {
  version: string
  commands: Record<string, RememberedCommand>
}

/**
 * Returns the commands that earlier runs of this version have listed. Those of a conversation are registered only when
 * one is opened, and until then the shortcut settings would offer their keys as free.
 */
function useRememberedCommands(registered: Accessor<readonly CommandDescription[]>) {
  const { version } = usePlatform()
  const { t, keyOf } = useLanguage()
  const [stored, update, ready] = persisted<StoredCommands>(Persist.global("command.catalog.v1"), {
    version,
    commands: {}
  })
  const commands = () => (stored.version === version ? stored.commands : {})

  function hasChanged({ id, title, keybind = "", hidden }: CommandDescription) {
    const known = commands()[id]
    return !hidden && (known?.title !== title || known.keybind !== keybind)
  }

  createEffect(() => {
    const listed = ready() ? registered() : []
    const changed = untrack(() => listed.filter(hasChanged))
    if (changed.length === 0) return
    update((draft) => {
      if (draft.version !== version) Object.assign(draft, { version, commands: {} })
      for (const { id, title, keybind = "" } of changed) draft.commands[id] = { title, text: keyOf(title), keybind }
    })
  })

  return (): CommandDescription[] =>
    Object.entries(commands()).map(([id, { title, text, keybind }]) => ({ id, title: text ? t(text) : title, keybind }))
}
