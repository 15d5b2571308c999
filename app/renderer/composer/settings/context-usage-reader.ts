import { cloudApi } from '../../services/cloud/cloud-api';
import {
  type ModelSelection,
  modelSelectionKey,
} from '../../services/cloud/credentials/model-selection';
import { isNonRetryableApiError } from '../../services/session/api-error';
import { createSnapshotStore } from '../../services/snapshot-store';
import {
  applyContextUsageUpdate,
  type ContextUsage,
  type ContextUsageUpdate,
  UNKNOWN_USAGE,
} from './context-usage';

interface UsageRequest {
  modelKey: string;
  hasBegun: boolean;
  isAskedAgain: boolean;
  result: Promise<boolean>;
}

/** The last known usage of each conversation, which is shown until the service returns the current one. */
const lastEstimates = new Map<string | null, ContextUsage['estimate']>();

/** Tracks how full the context window of a conversation is. */
export class ContextUsageReader {
  private readonly usage;
  private reading: UsageRequest | null = null;

  readonly subscribe;
  readonly getSnapshot;

  constructor(private readonly conversationId: string | null) {
    const estimate = lastEstimates.get(conversationId) ?? null;
    this.usage = createSnapshotStore({ ...UNKNOWN_USAGE, estimate });
    this.subscribe = this.usage.subscribe;
    this.getSnapshot = this.usage.getSnapshot;
  }

  applyUpdate(update: ContextUsageUpdate): void {
    this.usage.publish((held) => applyContextUsageUpdate(held, update));
  }

  /**
   * Requests the current usage. If a request is already running, sends exactly one more after it, even if this
   * function is called several times. Returns false if the service couldn't be reached.
   */
  refresh(selection: ModelSelection): Promise<boolean> {
    const { conversationId } = this;
    if (!conversationId) return Promise.resolve(true);
    const modelKey = modelSelectionKey(selection);
    if (this.reading?.modelKey === modelKey) {
      this.reading.isAskedAgain = this.reading.hasBegun;
      return this.reading.result;
    }
    const reading: UsageRequest = {
      modelKey,
      hasBegun: false,
      isAskedAgain: false,
      result: Promise.resolve(true).then(() => this.read(conversationId, selection, reading)),
    };
    this.reading = reading;
    return reading.result;
  }

  private async read(
    conversationId: string,
    model_selection: ModelSelection,
    reading: UsageRequest,
  ): Promise<boolean> {
    let answer: Awaited<ReturnType<typeof cloudApi.getContextUsage>> | null;
    let turnRevision: number | null;
    let failure: unknown;
    reading.hasBegun = true;
    do {
      reading.isAskedAgain = false;
      turnRevision = this.getSnapshot().turnRevision;
      answer = await cloudApi
        .getContextUsage(conversationId, { model_selection })
        .catch((error) => {
          console.error('Failed to refresh context usage', error);
          failure = error;
          return null;
        });
      if (this.reading !== reading) return true;
    } while (reading.isAskedAgain);
    this.reading = null;
    if (!answer) return isNonRetryableApiError(failure);
    const { estimate, compacted } = answer;
    lastEstimates.set(conversationId, estimate);
    this.usage.publish((held) =>
      held.turnRevision === turnRevision ? { ...held, estimate, compacted } : held,
    );
    return true;
  }
}
