/*
 * Checks the dialog's rules as plain functions, without rendering or calling a main process. Table
 * rows supply what differs from a default state, and `stateOf` fills in the rest. Each state goes
 * through `addServerViewModel`, whose selection, installable list and main button are compared
 * with the row. The last table passes the model on to `addServerProbePlan`, which needs its busy
 * flag, selection and addable list.
 */
import { expect, test } from "vitest"
import type { InstalledDistro, KestruneCheck, WslServersState } from "#common/bridge/wsl.ts"
import { addServerViewModel, noChoices } from "#renderer/dialogs/wsl/model.ts"
import { addServerProbePlan } from "#renderer/dialogs/wsl/probes.ts"

const distro = (name: string, version: number | null = 2, isDefault = false): InstalledDistro => ({
  name,
  version,
  isDefault
})
/**
 * Passes `wslDistroReady`, so that the button tests depend on the Kestrune check alone. The rules
 * find a probe by its key in `distroProbes` and don't read its `name`.
 */
const probe = { name: "", canExecute: true, hasBash: true, hasCurl: true, error: null }
const check: KestruneCheck = {
  distro: "",
  resolvedPath: "/usr/bin/kestrune",
  version: "2.0.0",
  expectedVersion: "2.0.0",
  matchesDesktop: true,
  error: null
}
/**
 * A server takes its distribution off the addable list whatever its runtime state, here
 * "starting".
 */
const added = (name: string) => ({
  config: { id: `wsl:${name}`, distro: name },
  runtime: { kind: "starting" } as const
})

/**
 * `known` is spread last, so that a test's values replace the defaults.
 */
const stateOf = (known: Partial<WslServersState>): WslServersState => ({
  runtime: { available: true, version: "2", error: null },
  installed: [],
  online: [],
  distroProbes: {},
  kestruneChecks: {},
  pendingRestart: false,
  servers: [],
  job: null,
  ...known
})

// In the second row 乙 is stored but already has a server, so the default 丙 wins, although 甲 comes
// first. In the third, the default 甲 is version 1, and 丙 is accepted with an unknown version.
test.for([
  ["the stored choice", [distro("甲", 2, true), distro("乙")], [], "乙", "乙"],
  [
    "the default, once the stored one is added",
    [distro("甲"), distro("丙", 2, true), distro("乙")],
    ["乙"],
    "乙",
    "丙"
  ],
  ["the first other than version 1", [distro("甲", 1, true), distro("丙", null)], [], null, "丙"],
  ["none of version 1", [distro("甲", 1, true)], [], "甲", null],
  ["no container program's machine", [distro("docker-desktop", 2, true)], [], null, null]
] as const)("the selected distribution is %s", ([, installed, servers, selectedDistro, selected]) => {
  const state = stateOf({ installed: [...installed], servers: servers.map(added) })
  expect(addServerViewModel(state, { ...noChoices, selectedDistro }, false).selectedDistro).toBe(selected)
})

// In the first row "Ubuntu-22.04" is installed, and its presence online also rules out plain
// "Ubuntu", which leaves Debian. Without a versioned one, "Ubuntu" stays.
test.for([
  [["Ubuntu", "Ubuntu-22.04", "Debian"], ["Ubuntu-22.04"], ["Debian"]],
  [["Ubuntu", "Debian"], [], ["Ubuntu", "Debian"]]
] as const)("of %j online and %j installed, %j can be installed", ([online, installed, offered]) => {
  const state = stateOf({
    online: online.map((name) => ({ name, label: name })),
    installed: installed.map((name) => distro(name))
  })
  expect(addServerViewModel(state, noChoices, false).installableDistros.map(({ name }) => name)).toEqual(offered)
})

// The "broken" row has a path but an error. Its `matchesDesktop` is null rather than false, so it
// gets the install label, not the update one.
test.for([
  ["unprobed", {}, ["wsl.server.add", null]],
  [
    "missing",
    { resolvedPath: null, matchesDesktop: null, error: "missing" },
    ["wsl.onboarding.installKestrune", "install-kestrune"]
  ],
  ["outdated", { matchesDesktop: false }, ["wsl.onboarding.updateKestrune", "install-kestrune"]],
  ["broken", { matchesDesktop: null, error: "no version" }, ["wsl.onboarding.installKestrune", "install-kestrune"]],
  ["ready", { error: null }, ["wsl.server.add", "add"]]
] as const)("if the agent server is %s, the button is %j", ([name, found, [label, action]]) => {
  const kestruneChecks: WslServersState["kestruneChecks"] = name === "unprobed" ? {} : { 甲: { ...check, ...found } }
  const state = stateOf({ installed: [distro("甲")], distroProbes: { 甲: probe }, kestruneChecks })
  const { primaryButton } = addServerViewModel(state, noChoices, false)
  expect([primaryButton.label.key, primaryButton.action]).toEqual([label, action])

  // While the main process checks 甲, the button must do nothing in every row, even where an
  // earlier check found it ready.
  const job = { kind: "probe-addable" as const, distros: ["甲"], startedAt: 0 }
  const during = addServerViewModel({ ...state, job }, noChoices, false).primaryButton
  expect([during.action, during.disabled]).toEqual([null, true])
})

/**
 * Removes the `runtime` key, because `stateOf` would otherwise report WSL as already found.
 */
const { runtime: _unprobed, ...unprobed } = stateOf({})
const named = ["甲", "乙", "丙"].map((name) => distro(name))

test.for<[string, WslServersState, string | undefined]>([
  ["the runtime first", unprobed, "runtime"],
  ["nothing before a restart", { ...unprobed, pendingRestart: true }, undefined],
  ["nothing without WSL", stateOf({ runtime: { available: false, version: null, error: null } }), undefined],
  ["the lists", stateOf({}), "distros"],
  [
    "the selected distribution first",
    stateOf({ installed: named, distroProbes: { 甲: probe } }),
    "distro:乙|kestrune:甲|distro:丙"
  ]
])("the dialog asks for %s", ([, state, key]) => {
  // 乙 is installed only in the last row; in the others the selection is null. There 乙 moves to the
  // front and lacks a probe, 甲 has a probe but no Kestrune check, and 丙 lacks a probe, which gives
  // the key's three parts.
  const model = addServerViewModel(state, { ...noChoices, selectedDistro: "乙" }, false)
  expect(addServerProbePlan({ ...model, state, view: "main", adding: false })?.key).toBe(key)
})
