import { type ComponentProps, type JSX, Show, splitProps } from "solid-js"
import { Icon, type IconSize } from "#renderer/kit/icon/icon.tsx"
import type { IconName } from "#renderer/kit/icon/icons.ts"
import { flag } from "#renderer/kit/part.ts"
import "./button.css"

type ButtonVariant =
  | "neutral"
  | "contrast"
  | "outline"
  | "ghost"
  | "ghost-muted"
  | "plain"
  | "ghost-accent"
  | "outline-accent"
  | "outline-muted"
  | "danger"
  | "warning"
  | "loading"

interface SharedButtonProps extends ComponentProps<"button"> {
  variant?: ButtonVariant
  icon?: IconName
  /** Draws the button as if it were in that state. */
  state?: "hover" | "pressed" | "focus" | "disabled"
}

export interface ButtonProps extends SharedButtonProps {
  /** The heights are 28, 32, 36 and 40 px; "compact-icon" is a square of 28 px. */
  size?: "compact" | "compact-icon" | "small" | "normal" | "large"
  /** Shown after the children, and truncated where space is short. */
  label?: JSX.Element
  /** In a narrow container only the icon shows. */
  responsiveLabel?: boolean
}

export interface IconButtonProps extends SharedButtonProps {
  /** Squares of 20, 28 and 32 px. */
  size?: "small" | "normal" | "large"
  iconSize?: IconSize
}

export function Button(props: ButtonProps) {
  const [own, rest] = splitProps(props, ["variant", "size", "state", "icon", "label", "responsiveLabel", "children"])
  return (
    <button
      type="button"
      data-component="button"
      data-variant={own.variant ?? "neutral"}
      data-size={own.size ?? "normal"}
      data-state={own.state}
      data-icon={own.icon}
      data-responsive-label={flag(own.responsiveLabel)}
      {...rest}
    >
      <Show when={own.icon}>{(name) => <Icon name={name()} size={own.size === "compact" ? "small" : "normal"} />}</Show>
      {own.children}
      <Show when={own.label}>{(label) => <span data-slot="button-label">{label()}</span>}</Show>
    </button>
  )
}

/** Shows `icon`, or its children. It needs an `aria-label` and a tooltip. */
export function IconButton(props: IconButtonProps) {
  const [own, rest] = splitProps(props, ["variant", "size", "state", "icon", "iconSize", "children"])
  return (
    <button
      type="button"
      data-component="icon-button"
      data-variant={own.variant ?? "neutral"}
      data-size={own.size ?? "normal"}
      data-state={own.state}
      data-icon={own.icon}
      {...rest}
    >
      <Show when={own.icon}>
        {(name) => <Icon name={name()} size={own.iconSize ?? (own.size === "small" ? "small" : "normal")} />}
      </Show>
      {own.children}
    </button>
  )
}
