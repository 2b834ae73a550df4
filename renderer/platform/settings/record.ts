export type SettingsRecord = typeof DEFAULT_SETTINGS

export const DEFAULT_SETTINGS = {
  general: {
    newLayoutDesigns: true,
    releaseNotes: true,
    showReasoningSummaries: true,
    shellToolPartsExpanded: false,
    editToolPartsExpanded: false,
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
