// What a service's own list says about its models.

/** A field is missing if the list says nothing about it, or nothing of use, such as 0. */
export interface ListedModel {
  readonly id: string
  readonly name: string
  /** How many tokens the model can read and write in all. */
  readonly context?: number
  /** The longest answer in tokens. */
  readonly output?: number
  readonly readsImages?: boolean
  readonly usesTools?: boolean
}
