import { useEffect, useEffectEvent, useMemo, useSyncExternalStore } from 'react';
import { getRetryDelayMs } from '../../../../base/common/retry-delay';
import {
  type ModelSelection,
  modelSelectionKey,
} from '../../services/cloud/credentials/model-selection';
import { wait } from '../../services/cloud/wait';
import type { ContextUsage, ContextUsageNews } from './context-usage';
import { ContextUsageReader } from './context-usage-reader';

interface ContextUsageInputs {
  conversationId: string | null;
  /** Null until the conversation and the models are loaded. */
  modelSelection: ModelSelection | null;
}

interface FollowedContextUsage {
  contextUsage: ContextUsage;
  applyRealtimeContextUsage(news: ContextUsageNews): void;
  /** For the model of the chat. */
  refreshContextUsage(): void;
}

export function useContextUsage({
  conversationId,
  modelSelection,
}: ContextUsageInputs): FollowedContextUsage {
  const reader = useMemo(() => new ContextUsageReader(conversationId), [conversationId]);
  const refresh = () => {
    if (modelSelection) void reader.refresh(modelSelection);
  };

  const readForModel = useEffectEvent(
    async () => !modelSelection || (await reader.refresh(modelSelection)),
  );
  const modelKey = modelSelection && modelSelectionKey(modelSelection);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another model has another window
  useEffect(() => {
    let isShown = true;
    const read = async () => {
      for (let failures = 1; isShown && !(await readForModel()); failures++) {
        await wait(getRetryDelayMs(failures));
      }
    };
    void read();
    return () => {
      isShown = false;
    };
  }, [reader, modelKey]);

  return {
    contextUsage: useSyncExternalStore(reader.subscribe, reader.getSnapshot),
    applyRealtimeContextUsage: (news) => reader.hear(news),
    refreshContextUsage: refresh,
  };
}
