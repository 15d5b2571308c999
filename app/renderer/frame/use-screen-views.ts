import { useEffect } from 'react';
import { trackScreenView } from '../services/analytics/analytics';
import { screenOf } from '../services/analytics/screen';
import type { Selection } from './selection/selection';

/** Counts where the user goes, in builds that do. */
export function useScreenViews({ page, conversationId }: Selection): void {
  useEffect(() => {
    trackScreenView({
      ...screenOf(page, conversationId),
      properties: { has_active_conversation: conversationId !== null },
    });
  }, [page, conversationId]);
}
