/** Whether it is an owner and a name, such as "ann/notes", that can stand in an address or a command. */
export const isRepositoryName = (value: unknown): value is string =>
  typeof value === 'string' && /^[\w.-]+\/[\w.-]+$/.test(value);
