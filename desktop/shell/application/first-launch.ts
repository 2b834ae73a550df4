// Settings that are decided once, when the app first runs with a user data folder.

import { mkdirSync, readdirSync } from "node:fs"
import { join } from "node:path"
import { write } from "#desktop/shell/log/log.ts"
import { ACCOUNTS_FOLDER } from "#desktop/shell/storage/account/layout.ts"
import type { Store } from "#desktop/shell/storage/store/store.ts"

const OLD_LAYOUT_KEY = "oldLayoutEligible"
const ONBOARDING_KEY = "firstLaunchOnboardingComplete"
const DEFAULT_PROJECT = "Quorvel"

/** The folder of the first project, which may not exist yet or any more. */
export const firstProject = (documents: string) => join(documents, DEFAULT_PROJECT)

/**
 * Remembers whether the user has known the old layout. It must run before a page or the agent server stores anything.
 */
export function initializeOldLayoutEligibility(settings: Store, userDataPath: string) {
  if (typeof settings.get(OLD_LAYOUT_KEY) === "boolean") return
  const hasEarlierState = readdirSync(userDataPath).some((name) => name.endsWith(".dat") || name === ACCOUNTS_FOLDER)
  settings.set(OLD_LAYOUT_KEY, hasEarlierState)
}

export const isOldLayoutEligible = (settings: Store) => settings.get(OLD_LAYOUT_KEY) === true
export const isFirstLaunchOnboardingPending = (settings: Store) => settings.get(ONBOARDING_KEY) !== true

/**
 * Marks the onboarding as complete. If the documents folder is given, creates the default project there and returns its
 * path.
 */
export function finishFirstLaunchOnboarding(settings: Store, documents: string | undefined) {
  const defaultProject = documents === undefined ? null : firstProject(documents)
  if (defaultProject) mkdirSync(defaultProject, { recursive: true })
  if (isFirstLaunchOnboardingPending(settings)) {
    settings.set(ONBOARDING_KEY, true)
    write("onboarding", "first launch onboarding completed", { createDefaultProject: !!defaultProject, defaultProject })
  } else write("onboarding", "first launch onboarding already completed", { defaultProject })
  return defaultProject
}
