/**
 * Holds the English texts of the welcome screen, whose keys the Chinese files are checked against.
 */
const texts = {
  "quorvel.brand": "Quorvel",
  "quorvel.entry.welcome": "Welcome to Quorvel",
  "quorvel.entry.night": "Working late",
  "quorvel.entry.morning": "Good morning",
  "quorvel.entry.noon": "Good day",
  "quorvel.entry.afternoon": "Good afternoon",
  "quorvel.entry.evening": "Good evening",
  "quorvel.entry.line": "Read, think and write with Quorvel at your side.",
  "quorvel.entry.login": "Get started",
  "quorvel.loggingIn": "Getting ready…",
  "quorvel.login.failed": "That wasn’t completed. Please try again.",
  "quorvel.login.lost": "You were signed out. Sign in again to get back to your conversations and files."
} as const
export default texts

/**
 * Merges these keys into the shared interface. It extends `typeof texts`, so a key added above is
 * included without a second edit.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
