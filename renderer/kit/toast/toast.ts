// The page's notices. They can be shown from anywhere, also before `ToastRegion` is there to draw them.

import { type Accessor, createSignal, type JSX, untrack } from "solid-js"
import type { IconName } from "#renderer/kit/icon/icons.ts"

export interface ToastAction {
  label: string
  onClick: (() => void) | "dismiss"
  variant?: "primary" | "secondary"
  /** False keeps the toast open after the click. */
  dismiss?: boolean
}

export interface ToastOptions {
  title?: JSX.Element
  description?: JSX.Element
  variant?: "default" | "success" | "error" | undefined
  /** Successes and errors have one of their own. */
  icon?: IconName | undefined
  /** Milliseconds on screen; 5000 unless given. */
  duration?: number | undefined
  persistent?: boolean | undefined
  actions?: readonly ToastAction[] | undefined
  /** Of what its actions are about. Two new conversations bear one name, and each needs its own notice. */
  subjectID?: string
}

export interface Toast {
  id: number
  options: Accessor<ToastOptions>
  /** How often it was shown again while it stood in front. */
  repeats: Accessor<number>
  repeat: (options: ToastOptions) => void
}

const [open, setOpen] = createSignal<readonly Toast[]>([])
let lastId = 0

/** Newest first. */
export const toasts = open

/** Showing the front toast again pulses it; an equal one further back gives way to the new one. */
export function showToast(given: ToastOptions | string): number {
  const options = typeof given === "string" ? { description: given } : given
  // An effect that reports something must not run again because toasts come and go.
  return untrack(() => {
    const twin = open().find((toast) => readsTheSame(toast.options(), options))
    if (twin && twin === open()[0]) {
      twin.repeat(options)
      return twin.id
    }
    const toast = createToast(options)
    setOpen((others) => [toast, ...others.filter((other) => other !== twin)])
    return toast.id
  })
}

export { showToast as showToastV2 }

export const dismissToast = (id: number) => void setOpen((all) => all.filter((toast) => toast.id !== id))

const readsTheSame = (a: ToastOptions, b: ToastOptions) =>
  a.title === b.title && a.description === b.description && signature(a) === signature(b)

const signature = ({ variant, duration, persistent, actions = [], subjectID }: ToastOptions) =>
  JSON.stringify([
    variant,
    duration,
    persistent,
    actions.map((each) => [each.label, each.variant, each.dismiss]),
    subjectID
  ])

function createToast(first: ToastOptions): Toast {
  const [latest, setLatest] = createSignal({ options: first, repeats: 0 })
  return {
    id: --lastId,
    options: () => latest().options,
    repeats: () => latest().repeats,
    repeat: (options) => setLatest(({ repeats }) => ({ options, repeats: repeats + 1 }))
  }
}
