import type { WslServersState } from "#common/bridge/wsl.ts"
import {
  addServerKestruneReady,
  addServerSelectedDistroSettled,
  isBeingProbed,
  wslDistroReady
} from "#renderer/dialogs/wsl/readiness.ts"

interface PrimaryButton {
  variant: "contrast" | "neutral"
  label: {
    key:
      | "wsl.server.add"
      | `wsl.onboarding.${"adding" | "installKestrune" | "updateKestrune" | "updatingKestrune" | "distroStatus.checking"}`
  }
  disabled: boolean
  action: "add" | "install-kestrune" | null
  /** Whether to show a loader instead of the label. */
  loading: boolean
  /** Minimum width, so that the button keeps its size while it shows the loader. */
  width: string | null
}

interface DialogActivity {
  /** Whether the dialog's own check of the distributions is running. */
  probing: boolean
  adding: boolean
}

/** Returns what the dialog's main button does next for the selected distribution. */
export function addServerPrimaryButton(
  state: WslServersState,
  selected: string | null,
  { probing, adding }: DialogActivity
): PrimaryButton {
  const check = selected === null ? undefined : state.kestruneChecks[selected]
  const isReady = selected !== null && wslDistroReady(state.distroProbes[selected])
  const probingSelected = probing && !addServerSelectedDistroSettled(state, selected)
  const isBusy = adding || state.job !== null

  if (!isReady || probingSelected || !check || isBeingProbed(state, selected)) {
    return {
      variant: "contrast",
      label: { key: probingSelected ? "wsl.onboarding.distroStatus.checking" : "wsl.server.add" },
      disabled: true,
      action: null,
      loading: probingSelected,
      width: null
    }
  }
  if (!addServerKestruneReady(check)) {
    const installing = state.job?.kind === "install-kestrune" && state.job.distro === selected
    const isOutdated = check.resolvedPath !== null && check.matchesDesktop === false
    const installLabel = isOutdated ? "wsl.onboarding.updateKestrune" : "wsl.onboarding.installKestrune"
    return {
      variant: "neutral",
      label: { key: installing ? "wsl.onboarding.updatingKestrune" : installLabel },
      disabled: isBusy,
      action: "install-kestrune",
      loading: installing,
      width: isOutdated ? "138px" : "129px"
    }
  }
  return {
    variant: "contrast",
    label: { key: adding ? "wsl.onboarding.adding" : "wsl.server.add" },
    disabled: isBusy,
    action: "add",
    loading: adding,
    width: null
  }
}
