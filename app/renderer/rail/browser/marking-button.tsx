import { MessageSquarePlus } from 'lucide-react';
import { useSyncExternalStore } from 'react';
import { Icon } from '../../kit';
import type { PageMarking } from '../../regions';
import { BarButton } from './browser-bar';

interface MarkingButtonProps {
  marking: PageMarking;
  workspaceId: string | undefined;
  /** Absent while the tab shows nothing that could be marked. */
  tabId: string | undefined;
}

/** Lets the user mark what the page shows, and write to the agent about it. */
export function MarkingButton({ marking, workspaceId, tabId }: MarkingButtonProps) {
  const isMarking = useSyncExternalStore(
    marking.phase.subscribe,
    () => marking.phase.getSnapshot() !== 'idle',
  );
  return (
    <BarButton
      label={isMarking ? 'Stop annotating' : 'Annotate page'}
      aria-pressed={isMarking}
      disabled={!workspaceId || !tabId}
      onClick={() => workspaceId && tabId && marking.toggle(workspaceId, tabId)}
    >
      <Icon icon={MessageSquarePlus} />
    </BarButton>
  );
}
