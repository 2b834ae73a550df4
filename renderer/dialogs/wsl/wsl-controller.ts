/*
 * Combines the WSL state from the main process with the user's choices in this dialog into one
 * view model, and passes the user's actions on. The data runs through `addServerViewModel` twice:
 * a first model drives the probes, and the second also knows whether those probes are running and
 * feeds the views. Actions read the second model when they start, so they follow the same rules as
 * the buttons. Failures of requests end in `report`.
 */
import { createMemo } from "solid-js"
import { bridgeMessage, useRequestFailure } from "#renderer/dialogs/failure.ts"
import { addServerViewModel, noChoices } from "#renderer/dialogs/wsl/model.ts"
import { useWslAddServerProbes } from "#renderer/dialogs/wsl/probes.ts"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createState } from "#renderer/kit/state.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useWslServers } from "#renderer/platform/wsl.ts"

export interface AddWslServerProps {
  /** Awaited after a server was added, instead of closing the dialog. */
  onAdded?: ((distro: string) => Promise<void>) | undefined
}

/** Never changes WSL itself: every action goes to the main process, which sends its new state to all windows. */
export function useWslAddServerController(props: AddWslServerProps) {
  // Can be undefined, so the calls below use `?.` and the probes receive undefined in its place.
  const { wslServers: api } = usePlatform()
  const wslServers = useWslServers()
  const dialog = useDialog()
  const { t } = useLanguage()
  const report = useRequestFailure()
  // Captured during setup, so that a late answer can tell whether this dialog is still the one on
  // screen.
  const isOpen = createFreshness().capture()
  const [choices, update] = createState(noChoices)
  // Merges a partial change: `setChoices({ view: "main" })` leaves the search and both selections
  // as they were.
  const setChoices = (change: Partial<typeof choices>) => update((draft) => Object.assign(draft, change))

  // The dialog's own check disables its buttons, but must not delay its next request, so this model ignores it.
  const modelWithoutProbes = createMemo(() => addServerViewModel(wslServers.data, choices, false))
  // The replaced `refreshDistros` resolves at once, so the probes do not wait for the online list,
  // and its failure is reported by `listDistros` alone.
  const probes = useWslAddServerProbes(
    () => ({ ...modelWithoutProbes(), state: wslServers.data, view: choices.view, adding: choices.adding }),
    api && { ...api, refreshDistros: async () => listDistros() },
    report
  )
  const model = createMemo(() => addServerViewModel(wslServers.data, choices, probes.probingAddable()))

  // Undefined means that nothing failed, and the loading page then shows its indicator.
  function loadError() {
    if (!wslServers.isError) return undefined
    return wslServers.error ? bridgeMessage(wslServers.error) : t("wsl.onboarding.loadFailed")
  }

  const openCatalog = () =>
    setChoices({ view: "catalog", catalogSearch: "", catalogTarget: model().installableDistros[0]?.name ?? null })

  function closeCatalog() {
    probes.resetProbeFailure()
    setChoices({ view: "main", catalogSearch: "", catalogTarget: null })
  }

  /** Not awaited: the installed distributions are known soon, but the online list may be unreachable. */
  function listDistros() {
    setChoices({ listing: true })
    void api
      ?.refreshDistros()
      .catch(report)
      .finally(() => setChoices({ listing: false }))
  }

  function refreshDistros() {
    probes.resetProbeFailure()
    listDistros()
  }

  // Takes the target from the model, which can differ from the stored choice: a search without a
  // match leaves nothing to install. After a failure the catalog stays open for another try.
  async function installCatalogDistro() {
    const { installingCatalogDistro, catalogTarget } = model()
    if (installingCatalogDistro || !catalogTarget) return
    probes.resetProbeFailure()
    await api?.installDistro(catalogTarget).then(() => setChoices({ view: "main" }), report)
  }

  // `onAdded` is awaited inside the `try`, so its failure is reported too and `adding` stays true
  // until it ends. The flag is cleared after success and failure alike.
  async function addServer(distro: string) {
    setChoices({ adding: true })
    try {
      await api?.addServer(distro)
      if (props.onAdded) await props.onAdded(distro)
      else if (isOpen()) dialog.close()
    } catch (error) {
      report(error)
    }
    setChoices({ adding: false })
  }

  // One button serves two steps: it installs the assistant if the selected distribution needs
  // that, and adds the server once the action is "add".
  async function runPrimary() {
    const { selectedDistro, primaryButton } = model()
    if (selectedDistro === null || primaryButton.disabled || primaryButton.loading) return
    if (primaryButton.action === "add") await addServer(selectedDistro)
    else if (primaryButton.action) await api?.installKestrune(selectedDistro).catch(report)
  }

  return {
    model,
    loadError,
    runtimeError: () => wslServers.data?.runtime?.error ?? null,
    view: () => choices.view,
    catalogSearch: () => choices.catalogSearch,
    adding: () => choices.adding,
    listing: () => choices.listing,
    setCatalogSearch: (text: string) => setChoices({ catalogSearch: text }),
    setCatalogTarget: (name: string) => setChoices({ catalogTarget: name }),
    setSelectedDistro: (name: string) => setChoices({ selectedDistro: name }),
    openCatalog,
    closeCatalog,
    refreshDistros,
    installCatalogDistro,
    probeRuntime: () => void api?.probeRuntime().catch(report),
    installWsl: () => void api?.installWsl().catch(report),
    runPrimary,
    close: dialog.close
  }
}

export type AddWslServerController = ReturnType<typeof useWslAddServerController>
