import names from "#renderer/kit/theme/catalogue/texts/en.ts"

export const DEFAULT_THEME = "mq-2"

export type ThemeID = keyof typeof names extends `theme.name.${infer ID}` ? ID : never

/** A name makes a theme part of the catalogue. The types then require its colours too. */
export const themeIDs = Object.keys(names).map((key) => key.slice("theme.name.".length))

export const isKnownTheme = (id: string): id is ThemeID => themeIDs.includes(id)

/** "mq-1" was the default of earlier versions. */
export const normalize = (id: string | null | undefined) => (id === "mq-1" ? DEFAULT_THEME : id || undefined)
