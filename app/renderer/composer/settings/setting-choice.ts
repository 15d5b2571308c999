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

  readonly subscribe = this.choice.subscribe;
  readonly getSnapshot = this.choice.getSnapshot;

  /** For a chat whose conversation will be made with it. */
  keep(chosen: Value): void {
    this.choice.publish({ chosen, isSaving: false });
  }

  async save(chosen: Value, save: () => Promise<void>): Promise<void> {
    this.choice.publish({ chosen, isSaving: true });
    try {
      await save();
    } finally {
      this.choice.publish({ isSaving: false });
    }
  }
}
