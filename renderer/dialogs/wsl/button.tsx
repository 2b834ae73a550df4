import { Show } from "solid-js"
import { Button, type ButtonProps } from "#renderer/kit/control/button.tsx"
import { Loader } from "#renderer/kit/display/loader.tsx"

interface LoadingButtonProps extends Pick<ButtonProps, "variant" | "disabled"> {
  label: string
  loading: boolean
  /** Minimum width, so that the button keeps its size while it shows the loader. */
  width: string | null
  onClick: () => void
}

/** While loading, it keeps its size and the focus, and ignores clicks. */
export const LoadingButton = (props: LoadingButtonProps) => (
  <Button
    size="small"
    variant={props.loading ? "loading" : props.variant}
    style={{ "min-width": props.width ?? undefined }}
    disabled={props.disabled && !props.loading}
    aria-label={props.label}
    aria-busy={props.loading}
    onClick={() => props.loading || props.onClick()}
  >
    <Show when={!props.loading} fallback={<Loader />}>
      {props.label}
    </Show>
  </Button>
)
