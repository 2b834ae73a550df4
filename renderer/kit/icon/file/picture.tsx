import { type ComponentProps, type JSX, splitProps } from "solid-js"
import { flag } from "../../part.ts"
import "./picture.css"

export interface PictureProps extends Omit<ComponentProps<"span">, "style" | "children"> {
  /** Only its outline, in the colour of the text. */
  mono?: boolean
  style?: JSX.CSSProperties
}

/** An icon of the file icon set. The style sheet picks by the colour scheme, so only the one that shows is fetched. */
export function Picture(props: PictureProps & { light: string | undefined; dark: string | undefined }) {
  const [own, rest] = splitProps(props, ["light", "dark", "mono", "style"])
  return (
    <span
      data-picture={own.dark ?? ""}
      data-mono={flag(own.mono)}
      aria-hidden="true"
      style={{ "--picture-light": address(own.light), "--picture-dark": address(own.dark), ...own.style }}
      {...rest}
    />
  )
}

const address = (name: string | undefined) => name && `url("/file-icons/${name}.svg")`
