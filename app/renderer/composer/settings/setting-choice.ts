import { createSnapshotStore } from '../../services/snapshot-store';

interface Choice<Value> {
  /** The value that is being saved. If it is missing, the chat shows the value that is stored in its conversation. */
  chosen?: Value;
  isSaving: boolean;
}

/**
 * The value that a user has chosen for a setting of a chat. The chat shows it until it is saved in the conversation. If
 * saving fails, the chat shows the conversation's previous value again.
 */
export class SettingChoice<Value> {
  private readonly choice = createSnapshotStore<Choice<Value>>({ isSaving: false });
  private choices = 0;
  private saving: Promise<unknown> = Promise.resolve();
  private saved: { value: Value } | null = null;

  readonly subscribe = this.choice.subscribe;
  readonly getSnapshot = this.choice.getSnapshot;

  keep(chosen: Value): void {
    this.choice.publish({ chosen, isSaving: false });
  }

  /** Saves the value once the previous one has been saved. If several values are waiting, saves only the last one. */
  async save(
    chosen: Value,
    stored: Value,
    save: (before: Value) => Promise<boolean>,
  ): Promise<boolean> {
    this.choices += 1;
    const choiceNumber = this.choices;
    const isLast = () => choiceNumber === this.choices;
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
