import type { ComponentProps } from "solid-js"
import "./logo.css"

/** The pen nib, 20 px unless a class sets another size. public/favicon.svg is the same drawing. */
const Logo = (props: ComponentProps<"svg">) => (
  <svg data-component="logo" viewBox="0 0 20 20" aria-hidden="true" {...props}>
    <rect width="20" height="20" rx="5" />
    <path data-slot="nib" d="M10 16.8 5.6 9.4 7.4 4h5.2l1.8 5.4z" stroke-width=".6" stroke-linejoin="round" />
    <circle cx="10" cy="9.2" r="1.4" />
    <path d="M9.5 10h1v8h-1z" />
  </svg>
)

/** The logo for a screen that has nothing else to show. */
export const Splash = (props: ComponentProps<"svg">) => <Logo data-size="splash" {...props} />

/** Logo and name. The size follows `font-size`. */
export const Wordmark = (props: ComponentProps<"span">) => (
  <span data-component="wordmark" {...props}>
    <Logo />
    Quorvel
  </span>
)
