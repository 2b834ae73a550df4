import { existsSync } from "node:fs"
import { availableParallelism } from "node:os"
import { playwright } from "@vitest/browser-playwright"
import { defineConfig } from "vitest/config"
import { BaseSequencer, type TestSpecification } from "vitest/node"
import { unwantedFeatures } from "./desktop/host/browser/launch.ts"
import { findBrowser } from "./desktop/host/machine.ts"
import { headlessShell } from "./scripts/system-packages.ts"
import { commands } from "./test/browser-commands.ts"

// Hundreds of short-lived processes start. V8's helper threads would mostly get in each other's way.
process.env["NODE_OPTIONS"] = `${process.env["NODE_OPTIONS"] ?? ""} --v8-pool-size=1`.trim()

/** Each window's address bar keeps two pages of its own ready for its lists. That took a fifth of the tests' time. */
const addressBar = ["WebUIOmniboxAimPopup", "WebUIOmniboxPopup"]
const executablePath = existsSync(headlessShell) ? headlessShell : findBrowser()
const browser = {
  ...(executablePath && { executablePath }),
  args: ["--disable-gpu", "--in-process-gpu", `--disable-features=${[...unwantedFeatures, ...addressBar].join()}`]
}

/**
 * On a busy machine everything may take ten times its usual time, so these end only what hangs. A browser may miss a key
 * there, and a program lose its port to another one: the report names every test that needed another try.
 */
const limits = { retry: 2, testTimeout: 300_000, hookTimeout: 300_000, expect: { poll: { timeout: 60_000 } } }
/** A control that never comes must not hold up the run for as long as a long test may last. */
const actionTimeout = 30_000

/** Two cores are left to what the tests start. */
const maxWorkers = Math.max(2, availableParallelism() - 2)

/** On a fresh clone the largest files come first, but the longest tests are small ones: their steps lie beside them. */
class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const isLong = ({ moduleId }: TestSpecification) => /\/test\/app\/day\/|\/parse\/parser\.test/.test(moduleId)
    return (await super.sort(files)).sort((a, b) => Number(isLong(b)) - Number(isLong(a)))
  }
}

export default defineConfig({
  test: {
    silent: "passed-only",
    sequence: { sequencer: LongestFirst },
    projects: [
      {
        test: {
          name: "node",
          include: ["{common,server,desktop,test}/**/*.test.ts"],
          exclude: ["test/app/**"],
          setupFiles: ["test/home.ts"],
          isolate: false,
          maxWorkers,
          ...limits
        }
      },
      {
        extends: "./vite.config.ts",
        root: "renderer",
        // Every test file loads hundreds of modules, which do not change during a run: the browser need not ask again.
        server: { headers: { "cache-control": "max-age=86400" } },
        test: {
          name: "browser",
          // After all others: side by side, each would starve the other.
          sequence: { groupOrder: 1 },
          maxWorkers,
          ...limits,
          include: ["**/*.test.{ts,tsx}"],
          setupFiles: ["./style.css"],
          browser: {
            enabled: true,
            headless: true,
            commands,
            screenshotFailures: false,
            viewport: { width: 1280, height: 800 },
            provider: playwright({
              actionTimeout,
              // What moves takes much of a browser's time. A test that is about it asks with `showMotion`.
              contextOptions: { reducedMotion: "reduce" },
              launchOptions: browser
            }),
            instances: [{ browser: "chromium" }]
          }
        }
      },
      {
        test: {
          name: "app",
          include: ["test/app/**/*.test.ts"],
          globalSetup: ["test/app/build.ts"],
          setupFiles: ["test/home.ts"],
          isolate: false,
          // Of the group of "node", whose short files follow when the last long ones leave workers free.
          maxWorkers,
          ...limits
        }
      }
    ]
  }
})
