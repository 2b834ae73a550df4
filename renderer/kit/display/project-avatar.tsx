/*
 * Wraps `Avatar` in a span that carries the variant and the unread mark as data attributes. The
 * variant also decides the avatar's background: transparent for `outline`, otherwise a colour
 * variable named after it, with gray as the default.
 */
import { type ComponentProps, splitProps } from "solid-js"
import { Avatar, type AvatarProps } from "#renderer/kit/display/avatar.tsx"
import { flag } from "#renderer/kit/part.ts"
import "./project-avatar.css"

interface ProjectAvatarProps extends Omit<ComponentProps<"span">, "children"> {
  fallback: string
  icon?: AvatarProps["icon"]
  src?: string | undefined
  /**
   * Except for `outline`, a name added here needs a matching `--v2-avatar-bg-` variable.
   */
  variant?: "orange" | "yellow" | "cyan" | "green" | "red" | "pink" | "blue" | "purple" | "gray" | "outline"
  unread?: boolean | undefined
}

/** A picture of 16 px beside a project's name, so it is hidden from screen readers. */
export function ProjectAvatar(props: ProjectAvatarProps) {
  const [own, rest] = splitProps(props, ["fallback", "icon", "src", "variant", "unread"])
  return (
    <span
      data-component="project-avatar-v2"
      data-variant={own.variant}
      data-unread={flag(own.unread)}
      aria-hidden="true"
      {...rest}
    >
      <Avatar
        fallback={own.fallback}
        icon={own.icon}
        src={own.src ?? ""}
        background={own.variant === "outline" ? "transparent" : `var(--v2-avatar-bg-${own.variant ?? "gray"})`}
      />
    </span>
  )
}
