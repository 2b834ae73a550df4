// Runs the worker: the first request starts it, and it is replaced when it crashes or hangs.

import {
  MarkdownWorkerDisposedError,
  MarkdownWorkerSupersededError,
  MarkdownWorkerUnavailableError
} from "#renderer/content/markdown/client/errors.ts"
import type { WorkerAnswer, WorkerQuestion } from "#renderer/content/markdown/protocol.ts"

const RESTARTS = 3
const SILENCE_LIMIT_MS = 10_000

export type MarkdownWorker = Pick<Worker, "postMessage" | "terminate" | "onmessage" | "onmessageerror" | "onerror">

interface Pending extends PromiseWithResolvers<WorkerAnswer> {
  question: WorkerQuestion
  repeated: boolean
}

export function createConnection(spawn: () => MarkdownWorker) {
  const pending = new Map<number, Pending>()
  let worker: MarkdownWorker | undefined
  let disabled: Error | undefined
  let restarts = 0
  let watchdog: number | undefined

  async function ask<Type extends WorkerQuestion["type"]>(question: WorkerQuestion & { type: Type }) {
    const entry = { question, repeated: false, ...Promise.withResolvers<WorkerAnswer>() }
    pending.set(question.id, entry)
    send(entry)
    const answer = await entry.promise
    if (isOfType(answer, question.type)) return answer
    throw answer.type === "error" ? new Error(answer.message) : new MarkdownWorkerSupersededError()
  }

  /** Rejects the key's requests, and makes the worker forget it. */
  function dispose(key: string) {
    for (const entry of pending.values()) {
      if ("key" in entry.question && entry.question.key === key) giveUp(entry, new MarkdownWorkerDisposedError())
    }
    worker?.postMessage({ type: "dispose", key })
  }

  function send(entry: Pending) {
    if (!disabled) worker ??= start()
    if (!worker) return giveUp(entry, disabled)
    worker.postMessage(entry.question)
    if (watchdog === undefined) restartWatchdog()
  }

  function start() {
    try {
      const newWorker = spawn()
      newWorker.onmessage = ({ data }: MessageEvent<WorkerAnswer>) => receive(data)
      newWorker.onerror = (event) => restart(event.message || "Markdown highlighting worker failed")
      newWorker.onmessageerror = () => restart("Markdown worker response failed")
      return newWorker
    } catch (error) {
      console.error("Could not start the markdown worker", error)
      disabled = new MarkdownWorkerUnavailableError(error instanceof Error ? error.message : String(error))
      return undefined
    }
  }

  function receive(answer: WorkerAnswer) {
    if (answer.type === "progress") return restartWatchdog()
    // Only failures in a row count: over weeks, low memory or a sleeping laptop may end many workers.
    restarts = 0
    pending.get(answer.id)?.resolve(answer)
    pending.delete(answer.id)
    restartWatchdog()
  }

  function giveUp(entry: Pending, error: Error | undefined) {
    pending.delete(entry.question.id)
    entry.reject(error)
    if (pending.size === 0) restartWatchdog()
  }

  /** Detects a worker that was terminated or hangs, which sends no event. */
  function restartWatchdog() {
    clearTimeout(watchdog)
    watchdog = pending.size > 0 ? setTimeout(handleSilence, SILENCE_LIMIT_MS, Date.now()) : undefined
  }

  function handleSilence(since: number) {
    // The laptop was asleep, so the worker has not had its time yet.
    const hasSlept = Date.now() - since > SILENCE_LIMIT_MS * 2
    if (hasSlept) restartWatchdog()
    else restart("Markdown worker does not answer")
  }

  function restart(reason: string) {
    console.error("The markdown worker has failed:", reason)
    if (worker) worker.onmessage = worker.onerror = worker.onmessageerror = null
    worker?.terminate()
    worker = undefined
    if (restarts++ >= RESTARTS) disabled = new MarkdownWorkerUnavailableError(reason)
    for (const entry of pending.values()) {
      // A request during which two workers failed may be the cause.
      if (entry.repeated) giveUp(entry, disabled ?? new Error(reason))
      else send(Object.assign(entry, { repeated: true }))
    }
    restartWatchdog()
  }

  return { ask, dispose }
}

const isOfType = <Type extends string>(answer: WorkerAnswer, type: Type): answer is WorkerAnswer & { type: Type } =>
  answer.type === type
