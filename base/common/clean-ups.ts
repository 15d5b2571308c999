/** A list of clean-up functions. They run in reverse order, and an error in one of them doesn't prevent the others. */
export class CleanUps {
  private added: (() => void)[] = [];

  add(...cleanUps: (() => void)[]): void {
    this.added.push(...cleanUps);
  }

  run = (): void => {
    const errors: unknown[] = [];
    for (const cleanUp of this.added.splice(0).reverse()) {
      try {
        cleanUp();
      } catch (error) {
        errors.push(error);
      }
    }
    if (errors.length === 1) throw errors[0];
    if (errors.length > 1) throw new AggregateError(errors, 'Several clean-ups failed.');
  };
}
