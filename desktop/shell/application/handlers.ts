/*
 * Answers the requests of a page that concern the app as a whole: its start and end, its menu and
 * language, and a few stored settings. The handlers hold no state of their own. They work on the
 * settings store, the server and the actions that the caller passes in, and mostly hand the
 * request on to the module that does the work. A handler gets the context of the request first,
 * with the window it came from, and then the values from the page.
 */
import {
  finishFirstLaunchOnboarding,
  isFirstLaunchOnboardingPending,
  isOldLayoutEligible
} from "#desktop/shell/application/first-launch.ts"
import { claimGitNotice } from "#desktop/shell/application/missing-git.ts"
import type { Handlers } from "#desktop/shell/bridge/register.ts"
import { userFolder } from "#desktop/shell/files/user-folder.ts"
import { write } from "#desktop/shell/log/log.ts"
import { type ApplicationActions, runDesktopMenuAction } from "#desktop/shell/menu/action.ts"
import { setNativeTranslations } from "#desktop/shell/native-text.ts"
import type { Supervisor } from "#desktop/shell/sidecar/supervisor.ts"
import type { Store } from "#desktop/shell/storage/store/store.ts"
import { DISPLAY_BACKEND_KEY } from "#desktop/shell/window/display-backend.ts"

const DEFAULT_SERVER_KEY = "defaultServerUrl"

export function applicationHandlers(input: {
  settings: Store
  server: Pick<Supervisor, "connection" | "close">
  actions: ApplicationActions
  exportDebugLogs: () => Promise<string>
  onLanguage: () => void
}) {
  const { settings, server, actions } = input
  // Null and an empty string both delete the key, so a cleared setting is absent instead of stored
  // as empty.
  const saveSetting = (key: string, value: string | null) => (value ? settings.set(key, value) : settings.delete(key))

  return {
    awaitInitialization: server.connection,
    killSidecar: server.close,
    relaunch: actions.relaunch,
    runDesktopMenuAction: ({ window }, action) => runDesktopMenuAction(window, action, actions),
    exportDebugLogs: input.exportDebugLogs,
    // The connection stands for the login shell, whose variables may say where git is.
    claimGitNotice: () => server.connection().then(() => claimGitNotice(settings)),
    recordFatalRendererError: ({ id }, error) =>
      write("renderer", "fatal renderer error", { window: id, error }, "error"),
    setNativeTranslations(_, bundle) {
      // The texts have to be in place before `onLanguage` runs, so that whatever it rebuilds finds
      // the new language.
      setNativeTranslations(bundle)
      input.onLanguage()
    },

    getDefaultServerUrl() {
      const url = settings.get(DEFAULT_SERVER_KEY)
      return typeof url === "string" ? url : null
    },
    setDefaultServerUrl: (_, url) => saveSetting(DEFAULT_SERVER_KEY, url),
    // "wayland" is the only value that is stored or reported. Choosing anything else deletes the
    // key, which then reads as null.
    getDisplayBackend: () => (settings.get(DISPLAY_BACKEND_KEY) === "wayland" ? "wayland" : null),
    setDisplayBackend: (_, backend) => saveSetting(DISPLAY_BACKEND_KEY, backend === "wayland" ? backend : null),

    isOldLayoutEligible: () => isOldLayoutEligible(settings),
    isFirstLaunchOnboardingPending: () => isFirstLaunchOnboardingPending(settings),
    // The page sends only a yes or no, and the folder is determined here. Without a folder no
    // project is created, and the page gets null.
    finishFirstLaunchOnboarding: (_, createDefaultProject) =>
      finishFirstLaunchOnboarding(settings, createDefaultProject ? userFolder("documents") : undefined)
  } satisfies Partial<Handlers>
}
