import { useEffect } from 'react';
import { trackScreenView } from '../services/analytics/analytics';
import { getAnalyticsScreen } from '../services/analytics/screen';
import type { SelectedChatAndProject } from './selection/selection';

/** Reports to the analytics which screens the user opens, in builds with analytics. */
export function useScreenViewTracking({ page, conversationId }: SelectedChatAndProject): void {
  useEffect(() => {
    trackScreenView({
      ...getAnalyticsScreen(page, conversationId),
      properties: { has_active_conversation: conversationId !== null },
    });
  }, [page, conversationId]);
}
