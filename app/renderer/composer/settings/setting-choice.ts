import { createSnapshotStore } from '../../services/snapshot-store';

interface Choice<Value> {
  /** Absent while the chat's record tells it. */
  chosen?: Value;
  isSaving: boolean;
}

/**
 * What a user has chosen for a chat, for as long as the chat's record does not hold it. It is shown
 * in place of the record's value, which therefore shows again when the choice could not be saved.
 */
export class SettingChoice<Value> {
  private readonly choice = createSnapshotStore<Choice<Value>>({ isSaving: false });
  private choices = 0;
  private saving: Promise<unknown> = Promise.resolve();
  /** What the record holds since the first of the choices that were made in one go. */
  private saved: { value: Value } | null = null;

  readonly subscribe = this.choice.subscribe;
  readonly getSnapshot = this.choice.getSnapshot;

  /** For a chat whose conversation will be made with it. */
  keep(chosen: Value): void {
    this.choice.publish({ chosen, isSaving: false });
  }

  /**
   * Saves it after the one that is being saved. Of several that wait only the last one counts. `save` is
   * given what the record holds by then, and answers whether the choice changed it.
   */
  async save(
    chosen: Value,
    stored: Value,
    save: (before: Value) => Promise<boolean>,
  ): Promise<boolean> {
    this.choices += 1;
    const number = this.choices;
    const isLast = () => number === this.choices;
    const running = this.saving;
    this.choice.publish({ chosen, isSaving: true });
    const saving = async () => {
      await running.catch(() => {});
      if (!isLast()) return false;
      const isChanged = await save(this.saved ? this.saved.value : stored);
      this.saved = { value: chosen };
      return isChanged;
    };
    const saved = saving();
    this.saving = saved;
    try {
      return await saved;
    } catch (error) {
      // The next one says what has become of it.
      if (!isLast()) return false;
      throw error;
    } finally {
      if (isLast()) {
        this.saved = null;
        this.choice.publish({ isSaving: false });
      }
    }
  }
}
