// Manages agent servers in Linux distributions. Windows may call these functions concurrently.

import { wslServerID, type WslTask } from "#common/bridge/wsl.ts"
import { logFailure } from "#desktop/shell/log/log.ts"
import { nativeT } from "#desktop/shell/native-text.ts"
import type { Store } from "#desktop/shell/storage/store/store.ts"
import { listInstalledDistros, listOnlineDistros, openWslTerminal } from "#desktop/shell/wsl/distro.ts"
import {
  type Installer,
  installWslDistro,
  installWslKestrune,
  installWslRuntimeElevated
} from "#desktop/shell/wsl/install.ts"
import { failureReason, summarize } from "#desktop/shell/wsl/output.ts"
import { checkKestrune, isReady, probeWslDistro, probeWslRuntime } from "#desktop/shell/wsl/probe.ts"
import type { CommandResult } from "#desktop/shell/wsl/run.ts"
import { createRunningServers } from "#desktop/shell/wsl/running.ts"
import { createWslState, persistServers, readPersistedServers } from "#desktop/shell/wsl/state.ts"

export type WslServersController = ReturnType<typeof createWslServersController>

interface ControllerInput {
  settings: Store
  /** The version of the desktop, which the agent servers should also have. */
  version: string
  packaged: boolean
  /** Undefined for unpublished builds. */
  installer: Installer | undefined
}

export function createWslServersController({ settings, version, packaged, installer }: ControllerInput) {
  const state = createWslState(readPersistedServers(settings))
  const running = createRunningServers(packaged, state.setRuntime)
  const closing = new AbortController()
  const { signal } = closing
  let lastJob: Promise<unknown> = Promise.resolve()

  /** Ignores errors that were caused by quitting the app. */
  function rethrowUnlessQuitting(error: unknown) {
    if (!signal.aborted) throw error
    return undefined
  }

  /** Runs jobs one after another. Jobs that are requested while the app quits are not started. */
  function enqueue<Result>(run: () => Promise<Result>) {
    const turn = lastJob.then(() => (signal.aborted ? undefined : run().catch(rethrowUnlessQuitting)))
    lastJob = turn.catch(() => undefined)
    return turn
  }

  const runJob = (task: WslTask, run: () => Promise<void>) =>
    enqueue(async () => {
      state.update({ job: { ...task, startedAt: Date.now() } })
      await run().finally(() => state.update({ job: null }))
    })

  /** Returns the previous list if the network fails. */
  const readOnline = () => listOnlineDistros({ signal }).catch(() => state.get().online)

  /** Checks that WSL knows a distribution before its name becomes part of a command. */
  async function requireListed(distro: string) {
    const isListed = () => {
      const { installed, online, servers } = state.get()
      const names = [...installed, ...online].map(({ name }) => name)
      return [...names, ...servers.map(({ config }) => config.distro)].includes(distro)
    }
    if (!isListed()) state.update({ installed: await listInstalledDistros({ signal }) })
    if (!isListed()) state.update({ online: await readOnline() })
    if (!isListed()) throw new Error(nativeT("desktop.wsl.error.unknownDistro", { distro }))
  }

  const findServer = (id: string) => state.get().servers.find(({ config }) => config.id === id)?.config

  async function startServer(id: string) {
    const config = findServer(id)
    if (!config || signal.aborted) return
    await running.start(config)
    // Also after a failure, because an outdated program may be the reason.
    void refreshCheck(id, config.distro)
  }

  async function refreshCheck(id: string, distro: string) {
    try {
      const check = await checkKestrune(distro, version, { signal })
      if (findServer(id)) state.update({ kestruneChecks: state.withChecks([check]) })
    } catch (error) {
      if (!signal.aborted) logFailure("wsl", "wsl kestrune check failed")({ id, distro, error })
    }
  }

  return {
    getState: state.get,
    subscribe: state.subscribe,

    /** Starts the servers that the user has added before. */
    initialize: () => Promise.all(state.get().servers.map(({ config }) => startServer(config.id))),

    probeRuntime: () =>
      runJob({ kind: "runtime" }, async () => {
        const runtime = await probeWslRuntime({ signal })
        state.update({ runtime, pendingRestart: state.get().pendingRestart && !runtime.available })
      }),

    /**
     * Updates the installed distributions first. The list of the others is loaded from the network, which may take a
     * minute.
     */
    async refreshDistros() {
      const listing = listOnlineDistros({ signal })
      listing.catch(() => undefined)
      await enqueue(async () => {
        const installed = await listInstalledDistros({ signal })
        const { distroProbes, kestruneChecks, servers } = state.get()
        const added = new Set(servers.map(({ config }) => config.distro))
        // Deletes old probe results, because the user may have set up a distribution or installed curl meanwhile.
        state.update({
          installed,
          distroProbes: pick(distroProbes, (name) => added.has(name)),
          kestruneChecks: pick(kestruneChecks, (name) => added.has(name))
        })
      })
      const online = await listing.catch(rethrowUnlessQuitting)
      if (online) state.update({ online })
    },

    installWsl: () =>
      runJob({ kind: "install-wsl" }, async () => {
        const result = await installWslRuntimeElevated({ signal })
        requireSuccess(result, nativeT("desktop.wsl.error.installWsl"))
        const runtime = await probeWslRuntime({ signal })
        // WSL already reports its version while the virtual machine platform still waits for the restart.
        state.update({ runtime, pendingRestart: !runtime.available || summarize(result.stdout) === "True" })
      }),

    async installDistro(distro: string) {
      await requireListed(distro)
      await runJob({ kind: "install-distro", distro }, async () => {
        const result = await installWslDistro(distro, { signal })
        requireSuccess(result, nativeT("desktop.wsl.error.installDistro", { distro }))
        const [installed, online, probe] = await Promise.all([
          listInstalledDistros({ signal }),
          readOnline(),
          probeWslDistro(distro, { signal })
        ])
        state.update({ installed, online, distroProbes: state.withProbes([probe]) })
        // Older versions of WSL list a distribution only after it has been opened.
        if (!installed.some(({ name }) => name === distro)) throw new Error(nativeT("desktop.wsl.error.executeDistro"))
      })
    },

    /** Probes the distributions whose state isn't known yet. */
    async probeAddable(names: string[]) {
      const distros = [...new Set(names)]
      for (const distro of distros) await requireListed(distro)
      await runJob({ kind: "probe-addable", distros }, async () => {
        const unknown = distros.filter((distro) => !state.get().distroProbes[distro])
        const probes = await Promise.all(unknown.map((distro) => probeWslDistro(distro, { signal })))
        if (probes.length > 0) state.update({ distroProbes: state.withProbes(probes) })

        const { distroProbes, kestruneChecks } = state.get()
        const unchecked = distros.filter((distro) => isReady(distroProbes[distro]) && !kestruneChecks[distro])
        const checks = await Promise.all(unchecked.map((distro) => checkKestrune(distro, version, { signal })))
        if (checks.length > 0) state.update({ kestruneChecks: state.withChecks(checks) })
      })
    },

    async installKestrune(distro: string) {
      if (!installer) throw new Error(nativeT("desktop.wsl.error.noInstaller"))
      await requireListed(distro)
      await runJob({ kind: "install-kestrune", distro }, async () => {
        const result = await installWslKestrune(version, distro, installer, { signal })
        requireSuccess(result, nativeT("desktop.wsl.error.installKestrune"))
        const check = await checkKestrune(distro, version, { signal })
        state.update({ kestruneChecks: state.withChecks([check]) })
        if (!check.matchesDesktop) throw new Error(check.error ?? nativeT("desktop.wsl.error.installKestrune"))
        await startServer(wslServerID(distro))
      })
    },

    async openTerminal(distro: string) {
      await requireListed(distro)
      await openWslTerminal(distro)
    },

    async addServer(distro: string) {
      await requireListed(distro)
      const config = { id: wslServerID(distro), distro }
      if (findServer(config.id)) throw new Error(nativeT("desktop.wsl.error.alreadyAdded", { distro }))
      persistServers(settings, [...readPersistedServers(settings), config])
      state.update({ servers: [...state.get().servers, { config, runtime: { kind: "starting" } }] })
      void startServer(config.id)
      return config
    },

    async removeServer(id: string) {
      const distro = findServer(id)?.distro
      const stored = readPersistedServers(settings)
      persistServers(
        settings,
        stored.filter((server) => server.id !== id)
      )
      const { servers, distroProbes, kestruneChecks } = state.get()
      state.update({
        servers: servers.filter(({ config }) => config.id !== id),
        distroProbes: pick(distroProbes, (name) => name !== distro),
        kestruneChecks: pick(kestruneChecks, (name) => name !== distro)
      })
      // Removed from the list first, so that nothing can start the server again.
      await running.stop(id)
    },

    startServer,

    async close() {
      closing.abort()
      await running.stopAll()
    }
  }
}

function requireSuccess(result: CommandResult, message: string) {
  if (result.code !== 0) throw new Error(failureReason(result) || message)
}

const pick = <Value>(record: Record<string, Value>, matches: (name: string) => boolean) =>
  Object.fromEntries(Object.entries(record).filter(([name]) => matches(name)))
