/**
 * What has to end together. Each thing is added where it is made; all of them end, the last one
 * first, also when one of them throws.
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
