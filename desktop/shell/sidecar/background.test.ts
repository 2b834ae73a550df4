/*
 * Tests the control of the background service with a shell script in place of the real program.
 * The script appends a line to a file for each service command, so the tests can compare the exact
 * order of commands and see whether a password file existed at that time. Further tests cover the
 * check of the service's address and the copying of the program for each version.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"
import { installCli, isLocalAddress, runCli, startAccountCli } from "#desktop/shell/sidecar/background.ts"
import { scratchFolder } from "#test/scratch.ts"

/** Returns a program that records its commands and gives the specified answers. */
function standIn(answers: { status?: string; start?: string }) {
  // The answers are shell fragments, not texts, so a test can also let a command fail or take a
  // while.
  const { status = "echo stopped", start = "echo http://127.0.0.1:4096" } = answers
  // `$2` is the command, because the program is called with "service" before it. Each line ends
  // with the size of the password file in bytes, which is 0 while there is none.
  const script = `#!/bin/sh
    folder="$XDG_STATE_HOME/kestrune"
    echo "$2 $KESTRUNE_CLIENT $BRIDGE $(cat "$folder/password" 2>/dev/null | wc -c)" >> "\${0%/*}/calls"
    case "$2" in status) ${status};; start) ${start};; esac`
  const userDataPath = scratchFolder({ kestrune: script }, 0o755)
  // Assigned before `standIn` returns, because `startAccountCli` runs up to its first await at
  // once and calls the function below on the way.
  let stop!: () => Promise<void>
  const starting = startAccountCli(
    {
      program: join(userDataPath, "kestrune"),
      userDataPath,
      documents: userDataPath,
      account: null,
      secrets: { BRIDGE: "b" }
    },
    (start) => {
      const listener = start()
      stop = listener.stop
      return listener
    }
  )
  const noted = join(userDataPath, "calls")
  const calls = () => (existsSync(noted) ? readFileSync(noted, "utf8").trim().split("\n") : [])
  return { starting, calls, stop, folder: join(userDataPath, "agent-accounts/signed-out/state/kestrune") }
}

/**
 * The gap of two spaces is the empty `$BRIDGE`: stop and status are not given the secrets. No
 * password has been written yet, hence the 0.
 */
const restart = ["stop desktop  0", "status desktop  0"]

test("a service is stopped first, and then started with a new password in a new file", async () => {
  const { starting, calls, folder } = standIn({})
  const { url, username, password } = await starting
  expect([url, username]).toEqual(["http://127.0.0.1:4096", "kestrune"])
  expect(password).toMatch(/^[\da-f-]{36}$/)
  expect(readdirSync(folder)).toEqual(["password"])
  expect(calls()).toEqual([...restart, "start desktop b 36"])
})

// The commands show how far each start came. Only the last case has a service to stop again, and
// by then the password file holds the 36 characters of a UUID.
test.each([
  ["that can't be stopped", { status: "echo http://127.0.0.1:1" }, "has not stopped", restart],
  ["that fails", { start: "exit 1" }, "command failed", [...restart, "start desktop b 36"]],
  [
    "that leads elsewhere",
    { start: "echo http://example.com" },
    "returned an invalid local endpoint",
    [...restart, "start desktop b 36", "stop desktop  36", "status desktop  36"]
  ]
])("a service %s is not used", async (_, answers, message, commands) => {
  const { starting, calls } = standIn(answers)
  await expect(starting).rejects.toThrow(`Account background CLI ${message}`)
  expect(calls()).toEqual(commands)
})

test("a quit during the start waits for the start, and then stops the service", async () => {
  const { starting, calls, stop } = standIn({ start: "sleep 0.2; echo http://127.0.0.1:4096" })
  // The third call is "start", which the script notes before it sleeps, so the stop below arrives
  // while the start is still running.
  await expect.poll(() => calls().length).toBe(3)
  // The expectation is attached before the stop, so the rejection is handled when it happens.
  const refused = expect(starting).rejects.toThrow("Account background CLI startup cancelled")
  await stop()
  await refused
  expect(calls().at(-1)).toBe("status desktop  36")
})

test.each([
  ["http://127.0.0.1:4096", true],
  ["http://[::1]:4096/", true],
  ["http://localhost:4096", true],
  ["https://127.0.0.1:4096", false],
  ["http://127.0.0.1.example.com", false],
  ["http://a:b@127.0.0.1:4096", false],
  ["http://127.0.0.1:4096/x", false],
  ["http://127.0.0.1:4096/?x", false],
  ["", false]
])("%j is an address of this computer: %s", (address, isLocal) => expect(isLocalAddress(address)).toBe(isLocal))

test("each version of the program is copied once and then reused", async () => {
  const folder = scratchFolder({ kestrune: "#!/bin/sh\necho one" }, 0o600)
  const source = join(folder, "kestrune")
  const copy = await installCli(source, "2.0 (beta)", folder)
  expect(copy).toBe(join(folder, "cli/2.0--beta-/kestrune"))
  // Changing the source shows the reuse: the second installation has to return the same path, and
  // the copy still prints "one".
  writeFileSync(source, "#!/bin/sh\necho two")
  expect([await installCli(source, "2.0 (beta)", folder), await runCli(copy, [])]).toEqual([copy, "one"])
  // The source has mode 0o600 and can't be run itself, so the copy must have received its own
  // permission to execute.
  await expect(runCli(source, ["--version"])).rejects.toThrow("EACCES")
})
