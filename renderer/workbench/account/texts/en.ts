/**
 * The English texts of the account menu, the sign-out and the feedback dialog. Their keys are the
 * pattern that the Chinese tables are checked against.
 */
const texts = {
  "quorvel.account": "Account",
  "quorvel.localRuntime": "Running locally",
  "quorvel.webPreview": "Web preview",
  "quorvel.defaultName": "Researcher",
  "quorvel.login": "Sign in",
  "quorvel.logout": "Sign out",
  "quorvel.logout.working": "The assistant is still answering. Signing out stops it.",
  "quorvel.logout.failed": "Couldn’t sign out. Please try again.",
  "quorvel.mode.settings": "Settings",
  "quorvel.feedback.action": "Send feedback",
  "quorvel.feedback.title": "Feedback",
  "quorvel.feedback.description": "Scan the code with your phone and tell us what went wrong, or what you are missing.",
  "quorvel.feedback.qrAlt": "QR code for contacting us"
} as const
export default texts

/**
 * Adds the keys to the shared Texts interface, so the translator accepts them.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
