import { useEffect, useEffectEvent, useMemo, useSyncExternalStore } from 'react';
import { getRetryDelayMs } from '../../../../base/common/retry-delay';
import {
  type ModelSelection,
  modelSelectionKey,
} from '../../services/cloud/credentials/model-selection';
import { wait } from '../../services/cloud/wait';
import type { ContextUsage, ContextUsageUpdate } from './context-usage';
import { ContextUsageReader } from './context-usage-reader';

interface ContextUsageInputs {
  conversationId: string | null;
  /** The selected model, or null until the conversation and the models are loaded. */
  modelSelection: ModelSelection | null;
}

interface FollowedContextUsage {
  contextUsage: ContextUsage;
  applyRealtimeContextUsage(update: ContextUsageUpdate): void;
  /** Requests how much of the model's context window the chat currently uses. */
  refreshContextUsage(): void;
}

/** Tracks how full the context window of a chat's model is. */
export function useContextUsage({
  conversationId,
  modelSelection,
}: ContextUsageInputs): FollowedContextUsage {
  const reader = useMemo(() => new ContextUsageReader(conversationId), [conversationId]);
  const refresh = () => {
    if (modelSelection) void reader.refresh(modelSelection);
  };

  /** Returns false if the request has failed. */
  const tryToRead = useEffectEvent(async () =>
    modelSelection ? reader.refresh(modelSelection) : true,
  );
  const modelKey = modelSelection && modelSelectionKey(modelSelection);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another model can have another context window
  useEffect(() => {
    let isShown = true;
    const readUntilSuccess = async () => {
      let failures = 0;
      while (isShown) {
        const hasSucceeded = await tryToRead();
        if (hasSucceeded) return;
        failures += 1;
        await wait(getRetryDelayMs(failures));
      }
    };
    void readUntilSuccess();
    return () => {
      isShown = false;
    };
  }, [reader, modelKey]);

  return {
    contextUsage: useSyncExternalStore(reader.subscribe, reader.getSnapshot),
    applyRealtimeContextUsage: (update) => reader.applyUpdate(update),
    refreshContextUsage: refresh,
  };
}
