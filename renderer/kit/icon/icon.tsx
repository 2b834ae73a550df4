import { type ComponentProps, splitProps } from "solid-js"
import { type IconName, icons } from "#renderer/kit/icon/icons.ts"
import { flag } from "#renderer/kit/part.ts"
import "./icon.css"

/** 14, 16 and 20 px. */
export type IconSize = "small" | "normal" | "large"
export type GlyphProps = Omit<ComponentProps<"svg">, "children" | "name"> & { size?: IconSize }

export function Icon(props: GlyphProps & { name: IconName }) {
  const [own, rest] = splitProps(props, ["name"])
  return (
    <Glyph
      drawing={icons[own.name]}
      data-icon={own.name}
      data-directional={flag(mirroredIcons.has(own.name))}
      {...rest}
    />
  )
}

/** A Lucide drawing in the kit's size and stroke, for icon tables that the first screen should not load. */
export function Glyph(props: GlyphProps & { drawing: string }) {
  const [own, rest] = splitProps(props, ["drawing", "size"])
  return (
    <svg
      data-component="icon"
      data-slot="icon-svg"
      data-size={own.size ?? "normal"}
      viewBox="0 0 24 24"
      aria-hidden="true"
      {...rest}
      // oxlint-disable-next-line solid/no-innerhtml -- the drawings are constants of the build
      innerHTML={extractShapes(own.drawing)}
    />
  )
}

/** These icons are mirrored in right-to-left layouts. */
const mirroredIcons = new Set<IconName>([
  "arrow-left",
  "arrow-right",
  "back",
  "forward",
  "chevron-left",
  "chevron-right"
])

// Removes the white space between the shapes, which would end up in a button's text content.
const extractShapes = (drawing: string) => drawing.replace(/>\s+</g, "><").replace(/\s*<\/?svg[^>]*>\s*/g, "")
