import { MessageSquarePlus } from 'lucide-react';
import { useSyncExternalStore } from 'react';
import { Icon, toast } from '../../kit';
import type { PageMarking } from '../../regions';
import { BarButton } from './browser-bar';

const HOW_TO_MARK =
  'Click something on the page, or draw a frame around it, and write to the agent about it. It goes along with your next prompt.';
/** Whoever has read it once in this window knows it. */
let isKnown = false;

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
      onClick={() => {
        if (!workspaceId || !tabId) return;
        if (!isKnown) toast(HOW_TO_MARK);
        isKnown = true;
        marking.toggle(workspaceId, tabId);
      }}
    >
      <Icon icon={MessageSquarePlus} />
    </BarButton>
  );
}
