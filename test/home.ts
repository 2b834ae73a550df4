// Gives every test process folders of its own, so that no test reads or writes the developer's files.

import { mkdirSync, mkdtempSync, realpathSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import "./loopback-only.cjs"

if (process.env["KESTRUNE_TEST_HOME"] === undefined) {
  const root = realpathSync(mkdtempSync(join(tmpdir(), "quorvel-test-")))
  for (const name of ["home", "tmp", "managed"]) mkdirSync(join(root, name))
  // A proxy on this computer would forward requests to other hosts.
  for (const name of Object.keys(process.env)) if (/^(https?|all)_proxy$/i.test(name)) delete process.env[name]
  const { NODE_OPTIONS = "" } = process.env
  Object.assign(process.env, {
    HOME: join(root, "home"),
    TMPDIR: join(root, "tmp"),
    KESTRUNE_TEST_HOME: join(root, "home"),
    KESTRUNE_TEST_MANAGED_CONFIG_DIR: join(root, "managed"),
    XDG_DATA_HOME: join(root, "data"),
    XDG_CACHE_HOME: join(root, "cache"),
    XDG_CONFIG_HOME: join(root, "config"),
    XDG_STATE_HOME: join(root, "state"),
    KESTRUNE_DISABLE_CHANNEL_DB: "1",
    KESTRUNE_DISABLE_MODELS_FETCH: "1",
    // Trusts the folders that tests open, so that their settings apply.
    KESTRUNE_PROJECT_TRUST: "trust",
    // Not in the TMPDIR of the test, so that all processes share the compiled code.
    NODE_COMPILE_CACHE: join(tmpdir(), "node-compile-cache"),
    NODE_OPTIONS: `${NODE_OPTIONS} --require ${JSON.stringify(join(import.meta.dirname, "loopback-only.cjs"))}`,
    // The package installer does its own name lookups. A test that needs packages starts a registry on loopback.
    npm_config_registry: "http://127.0.0.1:47",
    npm_config_fetch_retries: "0"
  })
}
