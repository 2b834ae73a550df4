// The page's notifications. They can be shown from anywhere, even before `ToastRegion` is mounted.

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
  /** Success and error toasts have an icon by default. */
  icon?: IconName | undefined
  /** Milliseconds on screen. The default is 5000. */
  duration?: number | undefined
  persistent?: boolean | undefined
  actions?: readonly ToastAction[] | undefined
  /** The id of what the actions refer to: two new conversations with the same name need a toast each. */
  subjectID?: string
}

export interface Toast {
  id: number
  options: Accessor<ToastOptions>
  /** How often it was shown again while it was the front toast. */
  repeats: Accessor<number>
  repeat: (options: ToastOptions) => void
}

const [open, setOpen] = createSignal<readonly Toast[]>([])
let lastId = 0

/** Newest first. */
export const toasts = open

/** Showing the front toast again only pulses it. An equal toast further back is replaced by the new one. */
export function showToast(optionsOrText: ToastOptions | string): number {
  const options = typeof optionsOrText === "string" ? { description: optionsOrText } : optionsOrText
  // An effect that shows a toast must not run again when other toasts change.
  return untrack(() => {
    const duplicate = open().find((toast) => hasSameContent(toast.options(), options))
    if (duplicate && duplicate === open()[0]) {
      duplicate.repeat(options)
      return duplicate.id
    }
    const toast = createToast(options)
    setOpen((others) => [toast, ...others.filter((other) => other !== duplicate)])
    return toast.id
  })
}

export const dismissToast = (id: number) => void setOpen((all) => all.filter((toast) => toast.id !== id))

const hasSameContent = (a: ToastOptions, b: ToastOptions) =>
  a.title === b.title && a.description === b.description && signature(a) === signature(b)

const signature = ({ variant, duration, persistent, actions = [], subjectID }: ToastOptions) =>
  JSON.stringify([
    variant,
    duration,
    persistent,
    actions.map((each) => [each.label, each.variant, each.dismiss]),
    subjectID
  ])

function createToast(initialOptions: ToastOptions): Toast {
  const [latest, setLatest] = createSignal({ options: initialOptions, repeats: 0 })
  return {
    id: --lastId,
    options: () => latest().options,
    repeats: () => latest().repeats,
    repeat: (options) => setLatest(({ repeats }) => ({ options, repeats: repeats + 1 }))
  }
}
