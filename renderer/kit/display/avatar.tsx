/*
 * Renders a span that shows a picture, or else an icon, or else one character, and falls back by
 * itself when the picture fails to load.
 */
import { type ComponentProps, createSignal, type JSX, Show, splitProps } from "solid-js"
import { splitCharacters } from "#renderer/kit/characters.ts"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import type { IconName } from "#renderer/kit/icon/icons.ts"
import { flag } from "#renderer/kit/part.ts"
import "./avatar.css"

export interface AvatarProps extends Omit<ComponentProps<"span">, "style" | "children"> {
  /** Its first character is shown if there is no picture, or the picture fails to load. */
  fallback: string
  /** Shown instead of that character. */
  icon?: IconName | undefined
  src?: string
  background?: string
  foreground?: string
  /** 20, 24 and 32 px. */
  size?: "small" | "normal" | "large"
  /**
   * Merged after the two colours, so a `--avatar-bg` or `--avatar-fg` given here overrides
   * `background` or `foreground`.
   */
  style?: JSX.CSSProperties
}

export function Avatar(props: AvatarProps) {
  const [own, rest] = splitProps(props, ["fallback", "icon", "src", "background", "foreground", "size", "style"])
  // Keeps the address that failed instead of a flag, so a new `src` gets its own try: after
  // "a.png" fails, "b.png" is shown without any reset.
  const [brokenSource, setBrokenSource] = createSignal<string>()
  // Without a `src`, both sides start as undefined, so this is false and the fallback shows.
  const image = () => own.src !== brokenSource() && own.src
  return (
    <span
      data-component="avatar"
      data-size={own.size ?? "normal"}
      data-has-image={flag(image())}
      style={{ "--avatar-bg": own.background, "--avatar-fg": own.foreground, ...own.style }}
      {...rest}
    >
      <Show when={image()} fallback={own.icon ? <Icon name={own.icon} /> : splitCharacters(own.fallback.trim())[0]}>
        <img data-slot="avatar-image" src={own.src} alt="" draggable={false} onError={() => setBrokenSource(own.src)} />
      </Show>
    </span>
  )
}
