/*
 * Runs the controller against a fake WSL, with the install script served by a local HTTP server. A
 * test changes what WSL knows with install, or fixes the output and exit code of a command with
 * answer. A server starts in the background after addServer returns, so its state is polled,
 * whereas startServer, removeServer and close are awaited and checked at once.
 */
import { createHash } from "node:crypto"
import { once } from "node:events"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { afterEach, expect, onTestFinished, test, vi } from "vitest"
import type { WslServerRuntime } from "#common/bridge/wsl.ts"
import { getStore } from "#desktop/shell/storage/store/store.ts"
import { createWslServersController } from "#desktop/shell/wsl/controller.ts"
import { probeWslRuntime } from "#desktop/shell/wsl/probe.ts"
import { spawnWslSidecar } from "#desktop/shell/wsl/sidecar.ts"
import { scratchFolder } from "#test/scratch.ts"
import { installFakeWsl, installScript } from "#test/stand-in/wsl.ts"
import packageFile from "../../../package.json" with { type: "json" }

afterEach(() => vi.unstubAllEnvs())

const { version } = packageFile
const UBUNTU = "Ubuntu-24.04"
const ID = `wsl:${UBUNTU}`

/**
 * The default installer only gets installKestrune past its check that there is one. Tests that use
 * it never reach a download.
 */
function setUp(installer = { installScript: "http://127.0.0.1:1", installScriptChecksum: "" }) {
  const play = installFakeWsl()
  const settings = getStore("settings", scratchFolder())
  // Controllers from the same setUp share their settings, so a second one finds the servers of the
  // first, as after a restart of the app.
  const create = () => {
    const wsl = createWslServersController({ settings, version, packaged: false, installer })
    onTestFinished(wsl.close)
    return wsl
  }
  const wsl = create()
  const runtime = (of = wsl): WslServerRuntime | undefined => of.getState().servers[0]?.runtime
  const ready = (of = wsl) => expect.poll(() => runtime(of)).toMatchObject({ kind: "ready" })
  return { ...play, wsl, create, runtime, ready }
}

/**
 * Passing another checksum makes the script fail its verification.
 */
async function publish(script: string, checksum = createHash("sha256").update(script).digest("hex")) {
  const answer = (path = "") => (path.endsWith(".sha256") ? `${checksum}  install` : script)
  const site = createServer(({ url }, response) => response.end(answer(url))).listen(0, "127.0.0.1")
  // close() alone would leave open connections alive.
  onTestFinished(() => void site.close().closeAllConnections())
  // Port 0 lets the system choose a free port, which address() knows only once the server listens.
  await once(site, "listening")
  const installScript = `http://127.0.0.1:${(site.address() as AddressInfo).port}/install`
  return { installScript, installScriptChecksum: `${installScript}.sha256` }
}

/** Returns the status of a request to the agent server. */
async function ask(runtime: WslServerRuntime | undefined, path = "/config") {
  if (runtime?.kind !== "ready") throw new Error(`It is not ready: ${JSON.stringify(runtime)}`)
  const credentials = Buffer.from(`${runtime.username}:${runtime.password}`).toString("base64")
  const answer = await fetch(runtime.url + path, { headers: { authorization: `Basic ${credentials}` } })
  return answer.status
}

function isAlive(pid: number) {
  try {
    // Signal 0 is not delivered. The call only tests whether the process exists, and throws if it
    // doesn't.
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

test("the agent server is installed in a distribution, runs, and leaves no process behind", async () => {
  const { wsl, install, create, runtime, ready, process: pidOf } = setUp(await publish(installScript()))
  install(UBUNTU)
  await wsl.refreshDistros()
  // The name is passed twice because probeAddable has to drop duplicates.
  await wsl.probeAddable([UBUNTU, UBUNTU])
  expect(wsl.getState()).toMatchObject({
    distroProbes: { [UBUNTU]: { canExecute: true, hasBash: true, hasCurl: true } },
    kestruneChecks: { [UBUNTU]: { resolvedPath: null, error: "The assistant is not installed in this distribution." } }
  })

  await wsl.installKestrune(UBUNTU)
  expect(wsl.getState().kestruneChecks[UBUNTU]).toMatchObject({ version, matchesDesktop: true, error: null })
  expect(await wsl.addServer(UBUNTU)).toEqual({ id: ID, distro: UBUNTU })
  await expect(wsl.addServer(UBUNTU)).rejects.toThrow(`${UBUNTU} has been added already.`)
  await ready()
  const first = runtime()
  const firstProcess = pidOf(UBUNTU)
  expect(await ask(first)).toBe(200)

  // A process ended by a signal is reported as 128 plus its number, and SIGKILL is 9, hence the
  // 137 below.
  process.kill(firstProcess, "SIGKILL")
  await expect.poll(() => runtime()).toEqual({ kind: "failed", message: "The assistant has ended (137)." })
  await wsl.startServer(ID)
  // The "in" check only narrows the type. ask has already thrown if the first runtime had no URL.
  expect(runtime()).not.toMatchObject({ url: first && "url" in first && first.url })
  expect(await ask(runtime())).toBe(200)

  await wsl.close()
  expect(isAlive(pidOf(UBUNTU))).toBe(false)

  // Nothing is added here: initialize starts the server that the closed controller left in the
  // settings.
  const next = create()
  await next.initialize()
  expect(await ask(runtime(next))).toBe(200)
  await next.removeServer(ID)
  expect(isAlive(pidOf(UBUNTU))).toBe(false)
  expect(next.getState()).toMatchObject({ servers: [], distroProbes: {}, kestruneChecks: {} })
})

test("an install script with a wrong checksum is not run", async () => {
  // 64 digits are the length of a SHA-256 checksum, so only the comparison can fail.
  const { wsl, install } = setUp(await publish(installScript(), "0".repeat(64)))
  install(UBUNTU)
  await expect(wsl.installKestrune(UBUNTU)).rejects.toThrow(/FAILED/)
  // The failed installation ended before its own check, so this probe has to find out whether the
  // program exists.
  await wsl.probeAddable([UBUNTU])
  expect(wsl.getState()).toMatchObject({ kestruneChecks: { [UBUNTU]: { resolvedPath: null } }, job: null })
})

test("a distribution name that WSL doesn't list is never used in a command", async () => {
  const { wsl, calls } = setUp()
  // cmd.exe would treat the part after "&" as a second command.
  const name = "x & calc.exe"
  for (const operation of ["installDistro", "installKestrune", "openTerminal", "addServer"] as const)
    await expect(wsl[operation](name)).rejects.toThrow(`There is no distribution named ${name}.`)
  await expect(wsl.probeAddable([UBUNTU, name])).rejects.toThrow(name)
  // The calls are compared as a set because each rejected name loads both lists again. No probe of
  // the listed distribution appears either, since all names are checked before the job starts.
  expect(new Set(calls())).toEqual(new Set(["--list --verbose", "--list --online"]))
})

test("a repeated check runs the probes again, because the user may have changed the distribution", async () => {
  const { wsl, install, answer } = setUp()
  await wsl.refreshDistros()
  await wsl.probeAddable([UBUNTU])
  expect(wsl.getState().distroProbes[UBUNTU]).toMatchObject({ canExecute: false, error: /不存在.*DISTRO_NOT_FOUND/ })
  install(UBUNTU)
  // The refresh fails only after it has updated the installed distributions and deleted the old
  // probe results. Without that deletion, the next probeAddable would skip the distribution and
  // keep canExecute false.
  answer("--list --online", "与服务器的连接意外终止", 1)
  await expect(wsl.refreshDistros()).rejects.toThrow("与服务器的连接意外终止")
  await wsl.probeAddable([UBUNTU])
  expect(wsl.getState().distroProbes[UBUNTU]).toMatchObject({ canExecute: true })
  // These come from the first refresh, as a failed one keeps the previous list.
  expect(wsl.getState().online).toHaveLength(3)
})

test("installed distributions are listed even if the list of all others can't be loaded", async () => {
  const { wsl, install, answer } = setUp()
  install(UBUNTU)
  // With null as its exit code, the command doesn't end by itself.
  answer("--list --online", "", null)
  const refresh = wsl.refreshDistros()
  await expect.poll(() => wsl.getState().installed).toHaveLength(2)
  // This job can run because the pending network request is not part of the job queue.
  await wsl.probeAddable([UBUNTU])
  expect(wsl.getState().distroProbes[UBUNTU]).toMatchObject({ canExecute: true })
  // Closing aborts the request, and the refresh then resolves instead of rejecting because the app
  // is quitting.
  await wsl.close()
  await refresh
})

test("an installation counts as successful only if WSL lists the distribution", async () => {
  const { wsl, install, answer } = setUp()
  // The command itself succeeds here, so the error must come from the list of installed
  // distributions.
  answer("--install --distribution Ubuntu --no-launch", "正在安装: Ubuntu")
  await expect(wsl.installDistro("Ubuntu")).rejects.toThrow("Open it once and finish its setup.")
  install("Ubuntu")
  answer("--list --verbose", "  NAME      STATE           VERSION\n* Ubuntu    Stopped         2")
  await wsl.installDistro("Ubuntu")
  expect(wsl.getState()).toMatchObject({
    installed: [{ name: "Ubuntu" }],
    distroProbes: { Ubuntu: { canExecute: true } },
    job: null
  })
})

test("a Windows without WSL is recognized, even if its program waits for a key press", async () => {
  const { answer } = setUp()
  answer("--version", "适用于 Linux 的 Windows 子系统未安装。\n按任意键进行安装。", null)
  // The text printed before the time-out must still reach the error.
  expect(await probeWslRuntime({ timeoutMs: 500 })).toMatchObject({ available: false, error: /未安装/ })
})

test("WSL is installed with the user's consent, and may need a restart of Windows", async () => {
  const { wsl, answer, calls } = setUp()
  answer("--version", "适用于 Linux 的 Windows 子系统尚未安装。", 1)
  answer("powershell.exe", "Start-Process : 操作已被用户取消。", 1)
  await expect(wsl.installWsl()).rejects.toThrow("操作已被用户取消。")
  answer("powershell.exe", "")
  await wsl.installWsl()
  // The last call is the probe that follows the installation, so the installation is the one
  // before it.
  expect(calls().at(-2)).toMatch(/Start-Process wsl.exe -Verb RunAs .*'--no-distribution'/)
  expect(wsl.getState()).toMatchObject({ runtime: { available: false, error: /尚未安装/ }, pendingRestart: true })

  // Another probe clears pendingRestart only if WSL is available, which it isn't yet.
  await wsl.probeRuntime()
  expect(wsl.getState().pendingRestart).toBe(true)
  answer("--version", "WSL 版本： 2.4.13.0")
  // "True" means that a restart is needed, even though WSL already reports a version.
  answer("powershell.exe", "True")
  await wsl.installWsl()
  expect(wsl.getState()).toMatchObject({ runtime: { available: true }, pendingRestart: true })
  await wsl.probeRuntime()
  expect(wsl.getState()).toMatchObject({ runtime: { version: "WSL 版本： 2.4.13.0" }, pendingRestart: false })
})

test("a failed start reports the reason", async () => {
  const { wsl, install, runtime } = setUp(
    await publish(installScript("for line in $(seq 20); do echo; echo 行 $line; done; exit 3"))
  )
  install(UBUNTU)
  await expect(wsl.installKestrune(UBUNTU)).rejects.toThrow("The assistant is installed but does not run.")
  await wsl.addServer(UBUNTU)
  // Only the last 12 lines that aren't empty are kept: of 1 to 20, these are 9 (index 0) to 20
  // (index 11).
  const lines = Array.from({ length: 12 }, (_, index) => `[stdout] 行 ${index + 9}`)
  await expect
    .poll(() => runtime())
    .toEqual({ kind: "failed", message: ["The assistant has ended (3).", ...lines].join("\n") })
})

test("a start continues with another port if its own was taken meanwhile", async () => {
  const taken = "echo Cannot listen on 0.0.0.0:4096: another program uses that port."
  // The first start creates the folder, reports the taken port and exits with 1. In the second,
  // mkdir fails, so the program exits with 3. The message with 3 thus proves that there was
  // another attempt.
  const program = `[ "$1" = --version ] && exec echo ${version}; mkdir "$HOME/tried" 2>&- && ${taken} && exit 1; exit 3`
  const { wsl, install, runtime } = setUp(await publish(installScript(program)))
  install(UBUNTU)
  await wsl.installKestrune(UBUNTU)
  await wsl.addServer(UBUNTU)
  await expect.poll(() => runtime()).toEqual({ kind: "failed", message: "The assistant has ended (3)." })
})

test("a server that never answers is ended by its removal or after a time-out", async () => {
  const {
    wsl,
    install,
    process: pidOf
  } = setUp(await publish(installScript(`echo ${version}; [ "$1" = --version ] || exec sleep 600`)))
  install(UBUNTU)
  await wsl.installKestrune(UBUNTU)
  await wsl.addServer(UBUNTU)
  await expect.poll(() => isAlive(pidOf(UBUNTU))).toBe(true)
  // The server is still starting, so the removal has to end a process that was never ready.
  await wsl.removeServer(ID)
  expect(isAlive(pidOf(UBUNTU))).toBe(false)
  expect(wsl.getState()).toMatchObject({ servers: [], kestruneChecks: {} })

  // This signal is never aborted, which leaves the time-out as the only reason to stop. The
  // sidecar is spawned directly because the controller has no option for a shorter time-out.
  const { signal } = new AbortController()
  await expect(spawnWslSidecar(UBUNTU, { packaged: true, healthTimeoutMs: 500, signal })).rejects.toThrow(
    `The assistant in ${UBUNTU} did not answer within 500 ms.`
  )
  expect(isAlive(pidOf(UBUNTU))).toBe(false)
})
