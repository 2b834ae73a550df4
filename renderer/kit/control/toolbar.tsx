import type { ComponentProps } from "solid-js"
import "./toolbar.css"

export const Toolbar = (props: ComponentProps<"div">) => <div role="toolbar" data-component="toolbar" {...props} />
