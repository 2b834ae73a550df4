// Connects one provider of the catalog: lets the user choose a method, and completes a sign-in.

import { createComputed, createSignal, on, onCleanup } from "solid-js"
import type { IntegrationAttempt } from "#common/records/v2/provider.ts"
import {
  type Answers,
  type ConnectableProvider,
  formatProviderAuthError,
  nextPrompt
} from "#renderer/dialogs/provider/connection/rules.ts"
import { useFinishConnection } from "#renderer/dialogs/provider/finish-connection.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import type { SignInMethod } from "#renderer/sync/server/api/api.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

/**
 * Drives the connection to one provider as a set of steps: a signal holds the current step, and
 * every change of it goes through enterStep, which also cancels the requests of the step before.
 * Loading the methods leads to a list, a key form or a sign-in. A sign-in asks its prompts, starts
 * an attempt on the server, then waits for a code or polls. A stored key, an entered code and a
 * completed poll all end in complete, which hands the work to finishConnection.
 */
type OAuthMethod = Extract<SignInMethod, { type: "oauth" }>

/**
 * What a step needs travels inside it, so the view can't meet a prompt without its method or a
 * code form without its attempt.
 */
export type Step =
  | { name: "pending" | "methods" | "key" }
  | { name: "prompt"; method: OAuthMethod }
  | { name: "code" | "auto"; method: OAuthMethod; authorization: IntegrationAttempt }
  | { name: "error"; text: string; retry: () => void }

const POLL_MS = 1000

export function createConnection(props: { provider: ConnectableProvider; directory: string | undefined }) {
  const sdk = useServerSDK()
  const platform = usePlatform()
  const finishConnection = useFinishConnection()
  const { t } = useLanguage()
  const [methods, setMethods] = createSignal<readonly SignInMethod[]>([])
  const [step, setStep] = createSignal<Step>({ name: "pending" })
  const api = () => sdk().api.integration
  const target = () => ({
    integrationID: props.provider.id,
    location: props.directory ? { directory: props.directory } : undefined
  })
  // A status request stays open until the user has signed in, and takes up one of the browser's six connections.
  let requests = new AbortController()
  onCleanup(() => requests.abort())

  /** Cancels the requests of the previous step. */
  function enterStep(next: Step) {
    requests.abort()
    requests = new AbortController()
    setStep(next)
    // The signal belongs to the new step. After an await, the caller learns from it whether its
    // step is still the current one.
    return requests.signal
  }

  function showFailure(error: unknown, signal: AbortSignal, retry: () => void) {
    // An aborted request rejects as well, and must not replace the step that the user has moved on
    // to.
    if (signal.aborted) return
    console.warn("Could not connect the provider", error)
    enterStep({ name: "error", text: formatProviderAuthError(error, t), retry })
  }

  async function loadMethods() {
    // Emptied before loading, so that back offers no list that belongs to the previous directory.
    setMethods([])
    const signal = enterStep({ name: "pending" })
    try {
      const { data } = await api().get(target(), { signal })
      if (signal.aborted) return
      setMethods(data.methods)
      // A single method is taken without asking. If the server reports none, a key is assumed.
      if (data.methods.length > 1) enterStep({ name: "methods" })
      else choose(data.methods[0] ?? { type: "key" })
    } catch (error) {
      showFailure(error, signal, loadMethods)
    }
  }

  function choose(method: SignInMethod) {
    if (method.type === "key") enterStep({ name: "key" })
    else if (nextPrompt(method.prompts ?? [], {}, 0) >= 0) enterStep({ name: "prompt", method })
    else void signIn(method, {})
  }

  async function signIn(method: OAuthMethod, inputs: Answers) {
    let signal = enterStep({ name: "pending" })
    try {
      const { data } = await api().oauth.connect({ ...target(), methodID: method.id, inputs }, { signal })
      if (signal.aborted) return
      // The mode from the server, "code" or "auto", is itself the name of the next step. The
      // signal must be replaced too: enterStep has just aborted the old one, with which polling
      // would end before its first request.
      signal = enterStep({ name: data.mode, method, authorization: { ...data, url: signInAddress(data.url) } })
      // Awaited inside the try, so that a failed or expired attempt becomes the error step. Its
      // retry goes through choose and asks the prompts again.
      if (data.mode === "auto") await waitForSignIn(data.attemptID, signal)
    } catch (error) {
      showFailure(error, signal, () => choose(method))
    }
  }

  function signInAddress(address: string) {
    if (props.provider.id !== "kestrune" || platform.platform !== "desktop") return address
    const url = new URL(address)
    url.searchParams.set("client_id", "kestrune-desktop")
    return url.href
  }

  async function waitForSignIn(attemptID: string, signal: AbortSignal) {
    while (!signal.aborted) {
      const { data } = await api().oauth.status({ ...target(), attemptID }, { signal })
      if (signal.aborted) return
      if (data.status === "complete") return complete()
      if (data.status === "failed") throw new Error(data.message)
      if (data.status === "expired") throw new Error(t("provider.connect.status.expired"))
      // An abort doesn't cut this pause short; the loop's condition ends the polling after it.
      await new Promise((resolve) => setTimeout(resolve, POLL_MS))
    }
  }

  function complete(request?: Promise<unknown>) {
    const { client, protocol } = sdk()
    const { directory } = props
    // Other servers than ours read an open folder's keys only once. A connection without a directory is for all.
    async function reloadFolders() {
      // The folders may be reloaded only after the key is stored. If storing fails, the reload is
      // skipped and finishConnection receives the rejection.
      await request
      if (!directory && (await protocol) === "v1") await client.global.dispose()
    }
    return finishConnection(props.provider.name, reloadFolders())
  }

  // Runs once on creation and again whenever the directory changes, since the methods are
  // requested for a location.
  createComputed(on(() => props.directory, loadMethods))

  return {
    step,
    methods,
    choose,
    signIn,
    connectKey: (key: string) => complete(api().connect.key({ ...target(), key })),
    completeWithCode: (attemptID: string, code: string) =>
      complete(api().oauth.complete({ ...target(), attemptID, code })),
    /** Returns whether there was a list of methods to go back to. */
    back() {
      // Also true in the error step, so a failed sign-in can be left for another method.
      const canGoBack = methods().length > 1 && step().name !== "methods"
      if (canGoBack) enterStep({ name: "methods" })
      return canGoBack
    }
  }
}
