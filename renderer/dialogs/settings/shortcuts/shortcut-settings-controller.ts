import { createMemo, createSignal, onCleanup } from "solid-js"
import { conflictsOf, filteredFor, listFor } from "#renderer/dialogs/settings/shortcuts/catalog.ts"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useCommand } from "#renderer/platform/command/command.ts"
import { formatKeybind, formatKeybindParts, recordKeybind } from "#renderer/platform/command/keybind.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"

export function createKeybindSettingsController() {
  const command = useCommand()
  const settings = useSettings()
  const { t, intl } = useLanguage()
  const overrides = createMemo(() =>
    Object.fromEntries(Object.entries(settings.current.keybinds).filter(([, stored]) => typeof stored === "string"))
  )
  const shortcuts = createMemo(() => listFor(command, overrides(), t("command.palette")))
  const formatKeys = (id: string) => formatKeybind(shortcuts().get(id)?.keybind, t)
  const [active, setActive] = createSignal<string>()

  function capture(id: string | undefined) {
    setActive(id)
    command.keybinds(id === undefined)
  }
  const stop = () => capture(undefined)

  function record(event: KeyboardEvent) {
    const id = active()
    if (id === undefined || isComposing(event)) return
    event.preventDefault()
    event.stopImmediatePropagation()
    // The Enter key that started the recording may still be held down.
    if (event.repeat) return
    if (event.key === "Escape") return stop()
    const keybind = recordKeybind(event)
    if (keybind) assign(id, keybind === "backspace" || keybind === "delete" ? "none" : keybind)
  }

  /** Rejects a combination that is already used, and keeps recording. */
  function assign(id: string, keybind: string) {
    const titles = conflictsOf(keybind, id, [...shortcuts().values()]).map(({ title }) => title)
    if (titles.length === 0) {
      settings.keybinds.set(id, keybind)
      return stop()
    }
    showToast({
      title: t("settings.shortcuts.conflict.title"),
      description: t("settings.shortcuts.conflict.description", {
        keybind: formatKeybind(keybind, t),
        titles: new Intl.ListFormat(intl()).format(titles)
      })
    })
  }

  function reset() {
    stop()
    settings.keybinds.resetAll()
    showToast({
      title: t("settings.shortcuts.reset.toast.title"),
      description: t("settings.shortcuts.reset.toast.description")
    })
  }

  document.addEventListener("keydown", record, true)
  onCleanup(() => {
    document.removeEventListener("keydown", record, true)
    command.keybinds(true)
  })

  return {
    catalog: {
      filtered: (search: string) => filteredFor(search, [...shortcuts().values()], formatKeys, intl()),
      title: (id: string) => shortcuts().get(id)?.title ?? "",
      keys: (id: string) => formatKeybindParts(shortcuts().get(id)?.keybind, t)
    },
    capture: { active, stop, toggle: (id: string) => capture(active() === id ? undefined : id) },
    settings: { hasOverrides: () => Object.keys(overrides()).length > 0, reset }
  }
}
