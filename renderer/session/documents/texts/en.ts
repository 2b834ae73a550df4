/**
 * Labels the lists through which a conversation's documents are reopened; the declaration below
 * merges these keys into the shared `Texts` interface, so they must be unique there.
 */
const texts = {
  "quorvel.sessionDocuments.continue": "Continue with",
  "quorvel.sessionDocuments.title": "Documents of this conversation",
  "quorvel.sessionDocuments.opened": "Opened",
  "quorvel.sessionDocuments.openShort": "Open",
  "quorvel.sessionDocuments.untitled.writing": "Writing document",
  "quorvel.sessionDocuments.untitled.word": "Text document",
  "quorvel.sessionDocuments.untitled.latex": "LaTeX project",
  "quorvel.sessionDocuments.untitled.review": "Review project",
  "quorvel.sessionDocuments.untitled.knowledge": "Library",
  "quorvel.sessionDocuments.untitled.documents": "Document"
} as const
/**
 * Without `as const`, each value would have the type `string`.
 */
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
