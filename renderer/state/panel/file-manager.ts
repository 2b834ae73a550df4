/**
 * Maps an operating system to translation keys and an icon; any value other than "macos" and
 * "windows", including undefined, gets the generic entry, which shares its icon with macOS.
 */
const FILE_MANAGERS = {
  macos: { label: "session.header.open.finder", actionLabel: "session.header.reveal.finder", icon: "finder" },
  windows: {
    label: "session.header.open.fileExplorer",
    actionLabel: "session.header.reveal.fileExplorer",
    icon: "file-explorer"
  },
  other: {
    label: "session.header.open.fileManager",
    actionLabel: "session.header.reveal.containingFolder",
    icon: "finder"
  }
} as const

/** Returns the name and icon of the system's file manager. */
export const fileManagerApp = (os: string | undefined) =>
  FILE_MANAGERS[os === "macos" || os === "windows" ? os : "other"]
