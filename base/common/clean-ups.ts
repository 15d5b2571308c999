/**
 * A list of functions that clean up together. They run in reverse order, and all of them run even if one throws an
 * error.
 */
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
