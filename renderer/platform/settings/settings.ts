import { type Accessor, createMemo, createRenderEffect, createSignal, onCleanup } from "solid-js"
import { recordOf } from "#common/json.ts"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { monoFontFamily, sansFontFamily } from "#renderer/kit/style/fonts.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { shouldEnableNewLayout } from "#renderer/platform/settings/version.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"

export const { provider: SettingsProvider, use: useSettings } = createSimpleContext({
  name: "Settings",
  init: createSettings
})

interface SettingsProps {
  /** Set by the application. Without it, the workbench layout can't be switched off. */
  classicLayout?: boolean
  /** While this is true, a change of the design is postponed, because it renders every page anew. */
  keepsDesign?: boolean
}

function createSettings(props: SettingsProps) {
  const { version } = usePlatform()
  const [current, update, stored] = persisted(TARGET, DEFAULT_SETTINGS)
  const [launch, updateLaunch, launchStored] = persisted(Persist.global("launch"), { version: "" })
  const [launchState, setLaunchState] = createSignal<{ previous: string | undefined }>()

  void Promise.all([stored.promise, launchStored.promise]).then(() => {
    const previous = launch.version || undefined
    if (shouldEnableNewLayout(previous, version) && !current.general.newLayoutDesigns)
      update((draft) => Object.assign(draft.general, { newLayoutDesigns: true, tabsToastPending: true }))
    if (previous !== version) updateLaunch((draft) => (draft.version = version))
    setLaunchState({ previous })
  })

  applyFont("--font-family-sans", () => sansFontFamily(current.appearance.uiFont))
  applyFont("--font-family-mono", () => monoFontFamily(current.appearance.font))

  /** Creates a getter with each field's name, and a setter with "set" before it. */
  function fields<Section extends keyof SettingsRecord>(section: Section) {
    const members = Object.keys(DEFAULT_SETTINGS[section]).flatMap((field) => [
      [field, () => Reflect.get(current[section], field)],
      [
        `set${field.charAt(0).toUpperCase()}${field.slice(1)}`,
        (value: unknown) => update((draft) => Reflect.set(draft[section], field, value))
      ]
    ])
    return Object.fromEntries(members) as Fields<SettingsRecord[Section]>
  }

  const general = fields("general")
  const { setUiFont, ...appearance } = fields("appearance")
  const newLayoutDesigns = createMemo<boolean>((shown) => {
    const wanted = !props.classicLayout || general.newLayoutDesigns()
    return shown !== undefined && props.keepsDesign ? shown : wanted
  })
  const layoutTransitionAvailable = () => props.classicLayout === true && general.oldLayoutEligible()

  return {
    current,
    ready: () => launchState() !== undefined,
    launchState: { previous: () => launchState()?.previous },
    general: {
      ...general,
      newLayoutDesigns,
      layoutTransitionAvailable,
      newInterfaceNoticeVisible: () => layoutTransitionAvailable() && !general.newInterfaceNoticeDismissed(),
      dismissNewInterfaceNotice: () => general.setNewInterfaceNoticeDismissed(true),
      shouldDisplayTabsToast: general.tabsToastPending,
      dismissTabsToast: () => general.setTabsToastPending(false),
      /** Decides once whether custom agents are shown: yes for a user who may know them, no for a new one. */
      initializeAgentVisibility(existingInstallation: boolean) {
        const previous = launchState()?.previous
        const upgraded = previous !== undefined && previous !== version
        update((draft) => {
          if (draft.general.agentVisibilityInitialized) return
          draft.general.showCustomAgents = existingInstallation || upgraded
          draft.general.agentVisibilityInitialized = true
        })
      }
    },
    visibility: { search: general.showSearch, status: general.showStatus },
    appearance: { ...appearance, setUIFont: setUiFont },
    keybinds: {
      get: (id: string): string | undefined => current.keybinds[id],
      set: (id: string, keybind: string) => update((draft) => (draft.keybinds[id] = keybind)),
      resetAll: () => update((draft) => (draft.keybinds = {}))
    },
    notifications: fields("notifications"),
    sounds: fields("sounds")
  }
}

type Fields<Section> = { [Field in keyof Section]: Accessor<Section[Field]> } & {
  [Field in keyof Section & string as `set${Capitalize<Field>}`]: (value: Section[Field]) => void
}

function applyFont(property: string, family: Accessor<string>) {
  const { style } = document.documentElement
  createRenderEffect(() => style.setProperty(property, family()))
  onCleanup(() => style.removeProperty(property))
}

type SettingsRecord = typeof DEFAULT_SETTINGS

const DEFAULT_SETTINGS = {
  general: {
    newLayoutDesigns: true,
    releaseNotes: true,
    showReasoningSummaries: true,
    shellToolPartsExpanded: false,
    editToolPartsExpanded: true,
    /** Missing in settings from the time when changes of files were collapsed by default. */
    editToolPartsInitialized: true,
    showCustomAgents: false,
    showFileTree: true,
    showGit: true,
    showNavigation: true,
    showSearch: true,
    showStatus: true,
    showTerminal: true,
    mobileTitlebarPosition: "top" as "top" | "bottom",
    agentVisibilityInitialized: false,
    /** Set if the installation is older than the workbench layout. */
    oldLayoutEligible: false,
    newInterfaceNoticeDismissed: false,
    tabsToastPending: false
  },
  /** An empty string means the font that we ship. */
  appearance: { font: "", uiFont: "", terminalFont: "" },
  /** By command id. "none" means that the user has removed the shortcut. */
  keybinds: {} as Record<string, string>,
  notifications: { agent: true, permissions: true, errors: true },
  sounds: {
    agent: "staplebops-01",
    agentEnabled: true,
    permissions: "staplebops-02",
    permissionsEnabled: true,
    errors: "nope-03",
    errorsEnabled: true
  }
}

const TARGET = { ...Persist.shared(Persist.global("settings")), migrate }

/** Replaces the former default once. It was stored with every other change, so it is no choice of the user. */
function migrate(stored: unknown) {
  const settings = recordOf(stored)
  const general = recordOf(settings["general"])
  if ("editToolPartsInitialized" in general) return stored
  return { ...settings, general: { ...general, editToolPartsExpanded: true } }
}
