/**
 * Holds the English texts for updates, licences and the introduction of tabs, and also defines
 * which keys exist. The type of this object is merged into the shared `Texts` interface, and the
 * Chinese texts are checked against it, so a new key starts here and then needs its translation.
 * `{{version}}` is filled in by the caller of `t`, as in `t("quorvel.update.version", { version
 * })`.
 */
const texts = {
  "quorvel.update.install": "Quit to update",
  "quorvel.update.nextLaunch": "Otherwise the update is installed when you quit",
  "quorvel.update.check": "Check for updates",
  "quorvel.update.version": "Quorvel {{version}}",
  "quorvel.update.notes": "What’s new",
  "quorvel.update.disabled": "This build doesn’t update itself",
  "quorvel.update.checking": "Checking for updates…",
  "quorvel.update.upToDate": "You have the newest version",
  "quorvel.update.available": "Quorvel {{version}} is available",
  "quorvel.update.downloading": "Downloading the update…",
  "quorvel.update.ready": "The update is ready to install",
  "settings.general.row.releaseNotes.title": "Release notes",
  "settings.general.row.releaseNotes.description": "Show what is new in an update",
  "quorvel.licences.title": "Licences",
  "quorvel.licences.description": "The software, fonts and icons that Quorvel contains",
  "quorvel.licences.show": "Show",
  "quorvel.licences.hide": "Hide",
  "quorvel.licences.failed": "The licences couldn’t be loaded.",
  "help.tabs.toast.ariaLabel": "Introducing tabs",
  "help.tabs.toast.dismiss": "Don’t show again",
  "help.tabs.date": "New in this version",
  "help.tabs.title": "Conversations now open in tabs",
  "help.tabs.description": "Keep several going, and switch at the top of the window.",
  "help.tabs.introduction": "Revise a paper in one tab while the assistant searches the literature in another.",
  "help.tabs.sessions":
    "Each conversation has its own tab. Its picture shows the project, moves while the assistant is working, and gets a dot when it needs you.",
  "help.tabs.organize": "Drag tabs to reorder them, and double-click one to rename its conversation.",
  "help.tabs.persistence":
    "Tabs and unsent text are still there after a restart. Closing a tab doesn’t delete its conversation.",
  "help.tabs.worktrees":
    "Tabs of different projects and worktrees can stand side by side. Rest the pointer on one to see its folder."
} as const
/**
 * The Chinese file imports this only as a type, to compare its keys.
 */
export default texts

/**
 * Adds to the interface of that module instead of replacing it, so the path has to name the same
 * module as the imports elsewhere.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
