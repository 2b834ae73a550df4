/**
 * Holds the English sentences of the WSL dialog and server list under dotted keys, and makes those
 * keys part of the renderer's shared `Texts` type. `as const` keeps each sentence as a literal
 * type, so a text's placeholders stay readable to the type checker. The Chinese files take their
 * shape from this object's type, which makes this the place where a key begins. Names in double
 * braces, such as `{{distro}}`, are filled from parameters given with the key, so they must match
 * the names that callers pass.
 */
const texts = {
  "wsl.server.add": "Add WSL server",
  "wsl.server.starting": "Starting…",
  "wsl.server.stopped": "Not running",
  "wsl.server.outdated": "Has version {{version}} of the assistant, not that of this app",
  "wsl.server.start": "Start",
  "wsl.server.delete": "Delete {{distro}}",
  "wsl.onboarding.loading": "Looking for WSL…",
  "wsl.onboarding.loadFailed": "The state of WSL could not be read.",
  "wsl.onboarding.installedDistros": "Installed distributions",
  "wsl.onboarding.checkAgain": "Check again",
  "wsl.onboarding.allDistrosAdded": "Every installed distribution has been added",
  "wsl.onboarding.noDistros": "No distribution is installed",
  "wsl.onboarding.needAnotherDistro": "Need another distribution?",
  "wsl.onboarding.needAnotherDistroHint": "Install one from the online list",
  "wsl.onboarding.installDistro": "Install distribution",
  "wsl.onboarding.searchDistros": "Search distributions",
  "wsl.onboarding.noMatch": "No distribution matches",
  "wsl.onboarding.distroStatus.unsupported": "WSL 1 is not supported",
  "wsl.onboarding.distroStatus.missingTools": "Install bash and curl in it first",
  "wsl.onboarding.distroStatus.kestruneMissing": "The assistant is not installed here",
  "wsl.onboarding.distroStatus.ready": "Ready",
  "wsl.onboarding.distroStatus.checking": "Checking…",
  "wsl.onboarding.openDistroOnce": "Open {{distro}} once to finish its setup, then check again",
  "wsl.onboarding.installKestrune": "Install assistant",
  "wsl.onboarding.updateKestrune": "Update assistant",
  "wsl.onboarding.updatingKestrune": "Installing the assistant…",
  "wsl.onboarding.adding": "Adding…",
  "wsl.onboarding.restartRequired": "Restart Windows",
  "wsl.onboarding.windowsRestartRequired": "WSL is installed, and works once Windows has restarted.",
  "wsl.onboarding.wslNotInstalled.title": "WSL is not installed",
  "wsl.onboarding.wslNotInstalled.description":
    "The assistant can work inside Linux on this computer. Windows brings WSL for that, and asks for your permission to install it.",
  "wsl.onboarding.wslUnavailable.title": "WSL does not work",
  "wsl.onboarding.wslUnavailable.description": "Windows could not start WSL. Mend it there, then check again.",
  "wsl.onboarding.installWsl": "Install WSL"
} as const
/**
 * The export also makes this file a module, which the declaration below needs in order to extend
 * an existing module rather than declare a new one.
 */
export default texts

declare module "#renderer/kit/language/texts.ts" {
  // Interfaces of the same name merge, so these keys join whatever else `Texts` holds. A type
  // alias could not be extended this way.
  interface Texts extends Readonly<typeof texts> {}
}
