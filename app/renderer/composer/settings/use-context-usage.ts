import { useEffect, useEffectEvent, useMemo, useSyncExternalStore } from 'react';
import {
  type ModelSelection,
  modelSelectionKey,
} from '../../services/cloud/credentials/model-selection';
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

  const refreshForModel = useEffectEvent(refresh);
  const modelKey = modelSelection && modelSelectionKey(modelSelection);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another model has another window
  useEffect(() => refreshForModel(), [reader, modelKey]);

  return {
    contextUsage: useSyncExternalStore(reader.subscribe, reader.getSnapshot),
    applyRealtimeContextUsage: (news) => reader.hear(news),
    refreshContextUsage: refresh,
  };
}
