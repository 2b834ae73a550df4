// Switches that only store a setting.

import { type Accessor, For } from "solid-js"
import { SwitchRow } from "#renderer/dialogs/settings/settings-page.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"

/** Features of the application around the dialog. The switch of a missing feature is hidden. */
export interface SettingsFeatures {
  terminal?: boolean
  fileTree?: boolean
  search?: boolean
  status?: boolean
  /**
   * Carries an accessor and a setter rather than a flag; no entry of SWITCHES needs it.
   */
  latex?: LatexPreference | undefined
}

export interface LatexPreference {
  wordWrap: Accessor<boolean>
  setWordWrap: (on: boolean) => void
}

/** Keyed by the row's name in the texts. Each entry has its setting, and the feature that it needs. */
const SWITCHES = {
  showTerminal: { get: "showTerminal", set: "setShowTerminal", needs: "terminal" },
  reasoningSummaries: { get: "showReasoningSummaries", set: "setShowReasoningSummaries" },
  shellToolPartsExpanded: { get: "shellToolPartsExpanded", set: "setShellToolPartsExpanded" },
  editToolPartsExpanded: { get: "editToolPartsExpanded", set: "setEditToolPartsExpanded" },
  showFileTree: { get: "showFileTree", set: "setShowFileTree", needs: "fileTree" },
  showNavigation: { get: "showNavigation", set: "setShowNavigation" },
  showSearch: { get: "showSearch", set: "setShowSearch", needs: "search" },
  showStatus: { get: "showStatus", set: "setShowStatus", needs: "status" },
  showCustomAgents: { get: "showCustomAgents", set: "setShowCustomAgents" },
  showGit: { get: "showGit", set: "setShowGit" }
} as const

/**
 * Draws the requested rows in the order given, and finds each getter and setter by name through
 * SWITCHES. The row's name selects the texts, while the setting's name can differ:
 * reasoningSummaries reads showReasoningSummaries.
 */
export function Switches(props: { rows: readonly (keyof typeof SWITCHES)[]; features: SettingsFeatures }) {
  const { general } = useSettings()
  const { t } = useLanguage()
  function isOffered(row: keyof typeof SWITCHES) {
    const setting = SWITCHES[row]
    // A row without `needs` is always offered. For the others, a feature that is undefined or
    // false hides the row, so with `search` unset showSearch disappears while showGit stays. The
    // `in` test also narrows the type, as some entries lack the property.
    return !("needs" in setting) || props.features[setting.needs]
  }
  // The filter runs inside the JSX, so Solid evaluates it again when a reactive feature changes.
  return (
    <For each={props.rows.filter(isOffered)}>
      {(row) => (
        <SwitchRow
          data-action={row === "showTerminal" ? "settings-show-terminal" : undefined}
          title={t(`settings.general.row.${row}.title`)}
          description={t(`settings.general.row.${row}.description`)}
          checked={general[SWITCHES[row].get]()}
          onChange={general[SWITCHES[row].set]}
        />
      )}
    </For>
  )
}
