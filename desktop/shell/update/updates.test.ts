/*
 * Drives the update controller with a fake probe and records the states that it publishes, the
 * errors that it reports and the request to quit. A check resolves to the state in which it ended,
 * so the tests can compare both that result and the recorded sequence. Version parsing and
 * comparison are tested first, since the controller relies on the comparison to decide whether a
 * target is newer.
 */
import { expect, test } from "vitest"
import type { UpdaterState } from "#common/bridge/bridge.ts"
import { createDesktopUpdates, type UpdateTarget } from "#desktop/shell/update/updates.ts"
import { compareDesktopVersions, validDesktopVersion } from "#desktop/shell/update/version.ts"

function updates(probe: () => Promise<UpdateTarget | undefined>, currentVersion = "1.2.3", enabled = true) {
  const seen: UpdaterState[] = []
  const errors: unknown[] = []
  // Quitting is recorded as a marker among the states, which shows that it came last.
  const quit = () => void seen.push({ status: "ready", automatic: true, notes: "quitting" })
  const controller = createDesktopUpdates({
    enabled,
    automatic: true,
    currentVersion,
    probe,
    quit,
    onError: (error) => errors.push(error)
  })
  // The listener is called at once, so seen starts with the initial state.
  controller.subscribe((state) => seen.push(state))
  return { ...controller, seen, errors, statuses: () => seen.map(({ status }) => status) }
}

// Leading zeros are accepted. The patch number 9007199254740992 is refused, as it exceeds the
// largest safe integer by one.
test.each([
  ["1.2.3", true, true],
  ["1.2.3-test.4.5", true, false],
  ["01.02.3", true, true],
  ["1.2", false, false],
  ["1.2.3.4", false, false],
  ["v1.2.3", false, false],
  ["1.2.3\n", false, false],
  ["1.2.3-beta", false, false],
  ["1.2.3-test.4", false, false],
  ["1.2.9007199254740992", false, false],
  [undefined, false, false]
])("%j is a version: %s, of a release: %s", (version, isValid, isRelease) => {
  expect([validDesktopVersion(version), validDesktopVersion(version, true)]).toEqual([isValid, isRelease])
  expect(validDesktopVersion(version, false)).toBe(isValid && !isRelease)
})

test("versions are compared as numbers, and a release is newer than its test builds", () => {
  // Test builds sort before their release because a flag follows the patch number: 1.2.3-test.9.0
  // becomes [1, 2, 3, 0, 9, 0] and 1.2.3 becomes [1, 2, 3, 1], so they differ before the test
  // numbers count.
  const rising = ["1.2.2", "1.2.3-test.1.9", "1.2.3-test.1.10", "1.2.3-test.9.0", "1.2.3", "1.9.0", "1.10.0"]
  expect(rising.toReversed().sort(compareDesktopVersions)).toEqual(rising)
  expect(compareDesktopVersions("1.02.3", "1.2.3")).toBe(0)
  expect(() => compareDesktopVersions("1.2", "1.2.3")).toThrow("Invalid Quorvel version")
})

test("a version that can't be installed automatically is announced if it is newer", async () => {
  const probe = async () => ({ version: "1.2.3", notes: "更快" })
  const outdated = updates(probe, "1.2.3-test.4.5")
  expect(await outdated.check()).toEqual({ status: "idle", automatic: true, available: "1.2.3", notes: "更快" })
  expect(await updates(probe).check()).toEqual({ status: "up-to-date", automatic: true })
  await expect(outdated.install()).rejects.toThrow("Update is not ready")
})

test("concurrent checks share one request, and a downloaded update stays ready", async () => {
  const download = Promise.withResolvers<void>()
  let probes = 0
  const target = { version: "2.0.0", notes: "", prepare: () => download.promise }
  const { check, setProgress, ...rest } = updates(async () => (probes++, target))
  const both = [check(), check()]
  // Dropped, because the state is still checking: the probe's answer hasn't been handled yet.
  setProgress(20)
  await expect.poll(rest.statuses).toContain("downloading")
  // 40 is published, NaN is ignored and 150 is limited to 100. With the first state, which has no
  // percentage, that gives three downloading states.
  for (const percent of [40, Number.NaN, 150]) setProgress(percent)
  download.resolve()
  const ready = { status: "ready", automatic: true, version: "2.0.0", available: "2.0.0", notes: "" }
  expect(await Promise.all(both)).toEqual([ready, ready])
  setProgress(1)
  expect([await check(), probes]).toEqual([ready, 1])
  expect(rest.seen.flatMap(({ percent }) => percent ?? [])).toEqual([40, 100])
  expect(rest.statuses()).toEqual(["idle", "checking", "downloading", "downloading", "downloading", "ready"])
  await rest.install()
  expect(rest.seen.at(-1)?.notes).toBe("quitting")
})

test("a failure is reported as a state with the newer version, and the next check starts again", async () => {
  const answers = [
    { version: "2.0.0", notes: "新", prepare: () => Promise.reject(new Error("cut")) },
    Promise.reject(new Error("offline")),
    undefined
  ]
  // The rejected promise waits in the array during the first check. Without a handler, Node would
  // report an unhandled rejection meanwhile.
  answers.forEach((answer) => Promise.resolve(answer).catch(() => undefined))
  const { check, errors } = updates(async () => answers.shift())
  const failed = { status: "error", automatic: true, available: "2.0.0", notes: "新" }
  expect(await check()).toEqual({ ...failed, messageKey: "desktop.updater.error.download-failed" })
  // This probe fails before any download, so the message differs, but the offer of the first check
  // is carried over from the previous state.
  expect(await check()).toEqual({ ...failed, messageKey: "desktop.updater.dialog.checkFailed.message" })
  expect(errors.map(String)).toEqual(["Error: cut", "Error: offline"])
  expect(await check()).toEqual({ status: "up-to-date", automatic: true })
})

test("a build without a feed never checks for updates", async () => {
  const { check, seen } = updates(() => Promise.reject(new Error("asked")), "1.2.3", false)
  expect([await check(), seen.length]).toEqual([{ status: "disabled", automatic: true }, 1])
})
