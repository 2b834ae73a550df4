// Derives all that the dialog shows from the main process's state and the user's choices.

import type { WslServersState } from "#common/bridge/wsl.ts"
import {
  addServerCatalogTarget,
  addServerFilteredInstallableDistros,
  addServerInstallableDistros,
  addServerSelectedDistro,
  listDistros
} from "#renderer/dialogs/wsl/distros.ts"
import { addServerPrimaryButton } from "#renderer/dialogs/wsl/primary.ts"
import { addServerDistroStatus } from "#renderer/dialogs/wsl/readiness.ts"

/**
 * What the user has chosen or started. The two stored names are only wishes: each may be null or
 * name a distribution that is no longer offered, so the dialog should show the model's
 * `selectedDistro` and `catalogTarget` instead.
 */
interface AddServerChoices {
  view: "main" | "catalog"
  selectedDistro: string | null
  catalogSearch: string
  catalogTarget: string | null
  adding: boolean
  /** Whether the lists of distributions are being loaded. */
  listing: boolean
}

/**
 * One shared object: spread it into a new one to change a choice.
 */
export const noChoices: AddServerChoices = {
  view: "main",
  selectedDistro: null,
  catalogSearch: "",
  catalogTarget: null,
  adding: false,
  listing: false
}

/**
 * Used until the state has loaded, so that the derivations need no check for undefined. It yields
 * no selection and a disabled main button.
 */
const EMPTY_STATE: WslServersState = {
  installed: [],
  online: [],
  distroProbes: {},
  kestruneChecks: {},
  pendingRestart: false,
  servers: [],
  job: null
}

/** `probing` tells whether the dialog's own check of the distributions is running. */
export function addServerViewModel(
  loadedState: WslServersState | undefined,
  choices: AddServerChoices,
  probing: boolean
) {
  const state = loadedState ?? EMPTY_STATE
  const { visibleInstalledDistros, visibleOnlineDistros, addableInstalledDistros } = listDistros(state)
  // The default distribution is looked up among all visible ones, but counts only if it can still
  // be added. If it already has a server, the first usable one is selected.
  const selectedDistro = addServerSelectedDistro(
    choices.selectedDistro,
    visibleInstalledDistros,
    addableInstalledDistros
  )
  // Compares with all visible installed distributions, not just the addable ones, so that one that
  // already has a server isn't offered for installation.
  const installableDistros = addServerInstallableDistros(visibleOnlineDistros, visibleInstalledDistros)
  const filteredInstallableDistros = addServerFilteredInstallableDistros(installableDistros, choices.catalogSearch)

  return {
    busy: state.job !== null || choices.adding || probing,
    runtimeState: addServerRuntimeState(loadedState),
    visibleInstalledDistros,
    addableInstalledDistros,
    selectedDistro,
    distroStatuses: new Map(
      addableInstalledDistros.flatMap((distro) => {
        const status = addServerDistroStatus(state, distro, probing)
        return status ? [[distro.name, status]] : []
      })
    ),
    primaryButton: addServerPrimaryButton(state, selectedDistro, { probing, adding: choices.adding }),
    installableDistros,
    filteredInstallableDistros,
    catalogTarget: addServerCatalogTarget(choices.catalogTarget, filteredInstallableDistros),
    installingCatalogDistro: state.job?.kind === "install-distro"
  }
}

/**
 * Takes the state as loaded, without the empty fallback, because only undefined means "loading". A
 * pending restart outranks whatever is known about the runtime.
 */
function addServerRuntimeState(state: WslServersState | undefined) {
  if (!state) return "loading"
  if (state.pendingRestart) return "pendingRestart"
  if (!state.runtime) return "checking"
  return state.runtime.available ? "ready" : "unavailable"
}
