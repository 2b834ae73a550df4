// The colour of each role, as [light, dark].

import { ref, type Tokens } from "#renderer/kit/theme/theme.ts"

/**
 * Takes no theme, because most values are references to the grey and hue ramps, and a theme acts
 * through those. The browser resolves them, so a ramp step replaced by an override also changes
 * the roles that use it. `mapForeground` calls this as well, to find out which grey lies behind an
 * icon.
 */
export function resolveSemanticTokens(isDark: boolean): Tokens {
  // If two tables had the same name, the later one would win without a warning. Their prefixes
  // keep them apart.
  const all = Object.entries({ ...roles, ...elevations, ...kinds, ...avatars, ...agents })
  // For `v2-background-bg-base` this gives `var(--v2-grey-100)` in light mode and
  // `var(--v2-grey-1100)` in dark mode.
  return Object.fromEntries(all.map(([name, [light, dark]]) => [name, isDark ? dark : light]))
}

/**
 * Both modes are required, even if the value is the same in both. Names are plain strings, so the
 * compiler doesn't notice a misspelt token.
 */
type ColorTable = Record<string, readonly [light: string, dark: string]>

/**
 * The rest is transparent, so whatever lies below shows through: 6 percent of a dark grey darkens
 * any surface slightly. This suits borders and hover overlays that appear on several layers.
 */
const withOpacity = (token: string, percent: number) => `color-mix(in srgb, ${ref(token)} ${percent}%, transparent)`

/** Opaque, because a translucent blue turns grey on a warm background. */
const mixWithBackground = (token: string, percent: number) =>
  `color-mix(in srgb, ${ref(token)} ${percent}%, ${ref("v2-background-bg-base")})`

/**
 * Ramps run from light to dark in both modes, so a dark page takes its surfaces from the high
 * steps. Layers 01 to 04 move away from the base, darker in light mode (200 to 500) and lighter in
 * dark mode (1000 to 700). The base, inverse and contrast backgrounds must stay plain references
 * to a grey, because `resolveGreyRef` throws on anything else. The base must not be mixed with
 * itself through `mixWithBackground` either, as a custom property that depends on itself is
 * invalid in CSS.
 */
const roles: ColorTable = {
  "v2-background-bg-deep": [ref("v2-grey-300"), ref("v2-grey-1200")],
  "v2-background-bg-base": [ref("v2-grey-100"), ref("v2-grey-1100")],
  "v2-background-bg-layer-01": [ref("v2-grey-200"), ref("v2-grey-1000")],
  "v2-background-bg-layer-02": [ref("v2-grey-300"), ref("v2-grey-900")],
  "v2-background-bg-layer-03": [ref("v2-grey-400"), ref("v2-grey-800")],
  "v2-background-bg-layer-04": [ref("v2-grey-500"), ref("v2-grey-700")],
  "v2-background-bg-button-neutral": [ref("v2-grey-100"), ref("v2-grey-900")],
  "v2-background-bg-contrast": [ref("v2-grey-1000"), ref("v2-grey-700")],
  "v2-background-bg-inverse": [ref("v2-grey-1100"), ref("v2-grey-200")],
  "v2-background-bg-accent": [ref("v2-blue-600"), ref("v2-blue-800")],
  "v2-background-bg-danger": [ref("v2-red-600"), ref("v2-red-800")],
  "v2-text-text-contrast": ["#ffffff", "#ffffff"],
  "v2-text-text-accent": [ref("v2-blue-700"), ref("v2-blue-500")],
  "v2-text-text-accent-hover": [ref("v2-blue-800"), ref("v2-blue-400")],
  "v2-border-border-weak": [withOpacity("v2-grey-1000", 6), withOpacity("v2-grey-100", 5)],
  "v2-border-border-muted": [withOpacity("v2-grey-1000", 10), withOpacity("v2-grey-100", 9)],
  "v2-border-border-base": [withOpacity("v2-grey-1000", 17), withOpacity("v2-grey-100", 15)],
  "v2-border-border-strong": [ref("v2-grey-600"), ref("v2-grey-600")],
  "v2-border-border-focus": [ref("v2-blue-600"), ref("v2-blue-500")],
  "v2-overlay-simple-overlay-hover": [withOpacity("v2-grey-1000", 5), withOpacity("v2-grey-100", 5)],
  "v2-overlay-simple-overlay-pressed": [withOpacity("v2-grey-1000", 8), withOpacity("v2-grey-100", 9)],
  "v2-overlay-simple-overlay-contrast-hover": ["#00000014", "#00000014"],
  "v2-overlay-simple-overlay-contrast-pressed": ["#00000029", "#00000029"],
  "v2-overlay-simple-overlay-scrim": [withOpacity("v2-grey-1200", 30), "#00000099"],
  "v2-overlay-gradient-depth-overlay-depth-top": ["#00000000", "#00000000"],
  "v2-state-fg-info": [ref("v2-pink-600"), ref("v2-pink-500")],
  "v2-state-fg-success": [ref("v2-green-600"), ref("v2-green-500")],
  "v2-state-fg-warning": [ref("v2-yellow-600"), ref("v2-yellow-500")],
  "v2-state-fg-danger": [ref("v2-red-600"), ref("v2-red-500")],
  "v2-state-bg-danger": [mixWithBackground("v2-red-600", 6), mixWithBackground("v2-red-600", 11)],
  "v2-state-border-danger": [mixWithBackground("v2-red-600", 28), mixWithBackground("v2-red-600", 34)],
  "v2-state-bg-warning": [mixWithBackground("v2-yellow-500", 14), mixWithBackground("v2-yellow-600", 9)],
  "v2-state-border-warning": [mixWithBackground("v2-yellow-600", 28), mixWithBackground("v2-yellow-600", 28)],
  "qv-accent-wash": [mixWithBackground("v2-blue-600", 14), mixWithBackground("v2-blue-800", 22)]
}

/**
 * These are whole `box-shadow` lists, not colours. The raised, floating and overlay ones start
 * with a ring of 1px that serves as the border, white in dark mode, where a black one would hardly
 * show. `v2-elevation-button-neutral` also ends up behind a comma in the classic shadows, through
 * `shadow-xs`, so `none` would make those invalid.
 */
const elevations: ColorTable = {
  "v2-elevation-button-neutral": ["0 1px 1px #0000000d", "0 1px 1px #00000033"],
  "v2-elevation-button-contrast": ["0 1px 2px #00000029", "0 1px 2px #00000055"],
  "v2-elevation-raised": [
    "0 0 0 1px #0000001f, 0 1px 2px #0000000d, 0 6px 16px -6px #0000001a",
    "0 0 0 1px #ffffff1f, 0 6px 16px -6px #00000080"
  ],
  "v2-elevation-floating": [
    "0 0 0 1px #0000001a, 0 8px 24px -4px #00000024",
    "0 0 0 1px #ffffff1f, 0 8px 24px -4px #00000099"
  ],
  "v2-elevation-overlay": [
    "0 0 0 1px #0000001a, 0 24px 64px -12px #00000052",
    "0 0 0 1px #ffffff1f, 0 24px 64px -12px #000000cc"
  ]
}

/** The colour identifies the type of a document, so no theme changes it. */
const kinds: ColorTable = {
  "qv-kind-word": ["#24599e", "#8fb8f0"],
  "qv-kind-sheet": ["#1d7043", "#7cc99a"],
  "qv-kind-deck": ["#a84b16", "#eba577"],
  "qv-kind-latex": ["#0d6b73", "#72c7cc"],
  "qv-code-command": ["#24599e", "#8fb8f0"],
  "qv-code-name": ["#0d6b73", "#72c7cc"],
  "qv-code-math": ["#8a3f8c", "#d9a5db"]
}

/**
 * Literal colours, so an avatar looks the same in every theme unless `v2Overrides` names its
 * token. The border is darker than the fill in light mode and lighter in dark mode.
 */
const avatars: ColorTable = {
  "v2-avatar-fg": ["#ffffffff", "#ffffffff"],
  "v2-avatar-bg-orange": ["#ee7330ff", "#723d22ff"],
  "v2-avatar-border-orange": ["#d16427ff", "#ff8648ff"],
  "v2-avatar-bg-yellow": ["#e7af36ff", "#68552bff"],
  "v2-avatar-border-yellow": ["#cb9f34ff", "#e7af36ff"],
  "v2-avatar-bg-cyan": ["#0096b8ff", "#005a6eff"],
  "v2-avatar-border-cyan": ["#007d9bff", "#0096b8ff"],
  "v2-avatar-bg-green": ["#2eaf5aff", "#196130ff"],
  "v2-avatar-border-green": ["#198b43ff", "#49c970ff"],
  "v2-avatar-bg-red": ["#d92e3cff", "#7a1f23ff"],
  "v2-avatar-border-red": ["#b82d35ff", "#d92e3cff"],
  "v2-avatar-bg-pink": ["#e4429eff", "#8c2d61ff"],
  "v2-avatar-border-pink": ["#c83d8bff", "#e4429eff"],
  "v2-avatar-bg-blue": ["#3250dfff", "#263fa9ff"],
  "v2-avatar-border-blue": ["#2c47c8ff", "#7698fdff"],
  "v2-avatar-bg-purple": ["#623be2ff", "#361f83ff"],
  "v2-avatar-border-purple": ["#5230c2ff", "#7152f4ff"],
  "v2-avatar-bg-gray": ["#5c5c5cff", "#5c5c5cff"],
  "v2-avatar-border-gray": ["#3a3a3aff", "#aeaeaeff"]
}

/**
 * The solid colours refer to the ramps and change with the theme, while the translucent borders
 * and backgrounds are fixed. The last two agents have a solid colour only, so there is no border
 * or background token to refer to for them.
 */
const agents: ColorTable = {
  "v2-agent-plan-solid": [ref("v2-pink-800"), ref("v2-pink-400")],
  "v2-agent-plan-border": ["rgba(200, 61, 139, 0.20)", "rgba(247, 153, 198, 0.20)"],
  "v2-agent-plan-background": ["rgba(253, 236, 243, 0.10)", "rgba(170, 53, 118, 0.05)"],
  "v2-agent-build-solid": [ref("v2-blue-800"), ref("v2-blue-300")],
  "v2-agent-build-border": ["rgba(44, 71, 200, 0.20)", "rgba(162, 188, 255, 0.20)"],
  "v2-agent-build-background": ["rgba(236, 241, 254, 0.10)", "rgba(38, 63, 169, 0.05)"],
  "v2-agent-explore-solid": [ref("v2-yellow-900"), ref("v2-yellow-300")],
  "v2-agent-explore-border": ["rgba(203, 159, 52, 0.20)", "rgba(243, 218, 155, 0.20)"],
  "v2-agent-explore-background": ["rgba(254, 250, 236, 0.1)", "rgba(172, 136, 51, 0.05)"],
  "v2-agent-review-solid": [ref("v2-green-800"), ref("v2-green-300")],
  "v2-agent-writer-solid": [ref("v2-purple-700"), ref("v2-purple-400")]
}
