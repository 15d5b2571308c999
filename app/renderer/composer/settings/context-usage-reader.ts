import { cloudApi } from '../../services/cloud/cloud-api';
import {
  type ModelSelection,
  modelSelectionKey,
} from '../../services/cloud/credentials/model-selection';
import { isRefusal } from '../../services/session/api-error';
import { createSnapshotStore } from '../../services/snapshot-store';
import {
  type ContextUsage,
  type ContextUsageNews,
  UNKNOWN_USAGE,
  withUsageNews,
} from './context-usage';

interface Reading {
  modelKey: string;
  hasBegun: boolean;
  isAskedAgain: boolean;
  result: Promise<boolean>;
}

/** What the service last said of each conversation, which shows until it answers again. */
const lastEstimates = new Map<string | null, ContextUsage['estimate']>();

/** Follows how full the context window of one conversation is. */
export class ContextUsageReader {
  private readonly usage;
  private reading: Reading | null = null;

  readonly subscribe;
  readonly getSnapshot;

  constructor(private readonly conversationId: string | null) {
    const estimate = lastEstimates.get(conversationId) ?? null;
    this.usage = createSnapshotStore({ ...UNKNOWN_USAGE, estimate });
    this.subscribe = this.usage.subscribe;
    this.getSnapshot = this.usage.getSnapshot;
  }

  hear(news: ContextUsageNews): void {
    this.usage.publish((held) => withUsageNews(held, news));
  }

  /**
   * Those who ask while the service is being asked share one more question. False when it gave no
   * answer, not even a refusal.
   */
  refresh(selection: ModelSelection): Promise<boolean> {
    const { conversationId } = this;
    if (!conversationId) return Promise.resolve(true);
    const modelKey = modelSelectionKey(selection);
    if (this.reading?.modelKey === modelKey) {
      this.reading.isAskedAgain = this.reading.hasBegun;
      return this.reading.result;
    }
    const reading: Reading = {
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
    reading: Reading,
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
    if (!answer) return isRefusal(failure);
    const { estimate, compacted } = answer;
    lastEstimates.set(conversationId, estimate);
    this.usage.publish((held) =>
      // The running turn may have told something newer meanwhile.
      held.turnRevision === turnRevision ? { ...held, estimate, compacted } : held,
    );
    return true;
  }
}
