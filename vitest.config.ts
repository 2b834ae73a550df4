import { existsSync, writeFileSync } from "node:fs"
import { availableParallelism } from "node:os"
import { playwright } from "@vitest/browser-playwright"
import type { Plugin } from "vite"
import { defineConfig } from "vitest/config"
import { BaseSequencer, type Reporter, type TestModule, type TestSpecification } from "vitest/node"
import { unwantedFeatures } from "./desktop/host/browser/launch.ts"
import { findBrowser } from "./desktop/host/machine.ts"
import { headlessShell } from "./scripts/system-packages.ts"
import { commands } from "./test/browser-commands.ts"
import { unoptimized } from "./test/window/unoptimized.ts"

// Hundreds of short-lived processes start during the tests, and V8's helper threads would only compete with each other.
process.env["NODE_OPTIONS"] = `${process.env["NODE_OPTIONS"] ?? ""} --v8-pool-size=1`.trim()

const costlyFeatures = [
  // The address bar of each browser window preloads two pages of its own, which took a fifth of the tests' time.
  "WebUIOmniboxAimPopup",
  "WebUIOmniboxPopup",
  // Compiles scripts in the background, which takes a tenth of the processor time for pages of many small modules.
  "ScriptStreaming"
]
const executablePath = existsSync(headlessShell) ? headlessShell : findBrowser()
const browser = {
  ...(executablePath && { executablePath }),
  args: [
    "--disable-gpu",
    "--in-process-gpu",
    unoptimized,
    `--disable-features=${[...unwantedFeatures, ...costlyFeatures].join()}`
  ]
}

/**
 * Generous limits that only end tests that hang, because a busy machine may need ten times as long. There, a browser
 * may also miss a key press, a program lose its port to another one, and a test in the browser find in the clipboard what
 * another one has copied, as they share it: such tests are retried, and the report ends with the reasons.
 */
const limits = { retry: 2, testTimeout: 300_000, hookTimeout: 300_000, expect: { poll: { timeout: 60_000 } } }
/** A shorter limit for waiting for a single control, so that a missing one fails soon. */
const actionTimeout = 30_000

/** Leaves two cores to the processes that the tests start. */
const maxWorkers = Math.max(2, availableParallelism() - 2)

/**
 * On a fresh clone, Vitest runs the largest files first. The longest tests are in small files, though: a day in the app,
 * because its steps are in separate files, and those that start whole programs.
 */
const longest = [/\/test\/app\/day\/|\/parse\/parser\.test/, /\/test\/app\//, /\/test\//, /./]
class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const rank = ({ moduleId }: TestSpecification) => longest.findIndex((path) => path.test(moduleId))
    return (await super.sort(files)).sort((a, b) => rank(a) - rank(b))
  }
}

/** Of each module, the map is larger than the code, and only Vitest needs it, which has it from Vite. */
const withoutSourceMaps: Plugin = {
  name: "without-source-maps",
  configureServer({ environments: { client } }) {
    const transform = client.transformRequest.bind(client)
    client.transformRequest = async (url) => {
      const result = await transform(url)
      return result && { ...result, map: { mappings: "" } }
    }
  }
}

/** Changes the scripts of Vite and Vitest that connect each page to them. */
const connections: Plugin = {
  name: "connections",
  transform: {
    filter: { id: /\/(vite\/dist\/client\/client\.mjs|@vitest\/browser\/dist\/client\.js)/ },
    handler: (code) =>
      code
        // Through its own connection, Vite would only reload the page when a file has changed.
        .replace("transport.connect(createHMRHandler(handleMessage))", "")
        // In rare cases, a page can't connect. `scripts/run-tests.ts` repeats its file, so it need not try for a minute.
        .replace("connectTimeout = 6e4", "connectTimeout = 15e3")
  }
}

/** Says at the end which tests needed another attempt, and why the earlier ones failed. */
const retriedTests: Reporter = {
  onTestRunEnd(modules) {
    const passed = modules.flatMap(({ children }) => [...children.allTests("passed")])
    for (const test of passed.filter((each) => each.diagnostic()?.flaky)) {
      const { project, module, fullName } = test
      const { logger } = project.vitest
      logger.error(`\nNeeded another attempt: ${module.relativeModuleId} > ${fullName}`)
      for (const error of test.result().errors ?? []) {
        // Of a control that is missing, the message has the whole page.
        const message = error.message.split("\n").slice(0, 20).join("\n")
        logger.printError({ ...error, message }, { project, showCodeFrame: false })
      }
    }
  }
}

/** Lists the files whose pages could not connect for `scripts/run-tests.ts`, unless something else has failed. */
const leftOutFiles: Reporter = {
  onTestRunEnd(modules, errors) {
    const list = process.env["TESTS_LEFT_OUT"]
    const isLeftOut = (module: TestModule) => errors.some(({ message }) => message.includes(module.moduleId))
    const isKnown = errors.every(({ cause }) =>
      /^Cannot connect|did not become ready/.test(String(cause && (cause as Error).message))
    )
    if (!list || !isKnown || modules.some((module) => !module.ok() && !isLeftOut(module))) return
    const files = modules.filter(isLeftOut).map(({ moduleId }) => moduleId)
    writeFileSync(list, files.join("\n"))
  }
}

export default defineConfig({
  test: {
    reporters: ["default", retriedTests, leftOutFiles],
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
        plugins: [withoutSourceMaps, connections],
        // The modules don't change during a run, so the browser may cache them from one test file to the next.
        server: { headers: { "cache-control": "max-age=86400" } },
        test: {
          name: "browser",
          // Runs after the other projects, because in parallel they would slow each other down too much.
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
              // Animations take much of the browser's time. A test that needs them calls `showMotion`.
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
          // In the same group as "node", whose short files fill the workers that become free at the end.
          maxWorkers,
          ...limits
        }
      }
    ]
  }
})
