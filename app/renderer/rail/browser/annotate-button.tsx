import { MessageSquarePlus } from 'lucide-react';
import { useSyncExternalStore } from 'react';
import { Icon, toast } from '../../kit';
import type { PageAnnotationControl } from '../../screen-interfaces';
import { BrowserBarButton } from './browser-bar';

const HOW_TO_MARK =
  'Click an element or draw a frame around part of the page, then add a comment. The agent receives your comments with your next prompt.';
/** Whether the user has already seen the explanation of annotations in this window. */
let wasExplained = false;

interface AnnotateButtonProps {
  annotationControl: PageAnnotationControl;
  workspaceId: string | undefined;
  /** Undefined if the tab shows nothing that could be annotated. */
  tabId: string | undefined;
}

/** Lets the user annotate parts of the page with comments for the agent. */
export function AnnotateButton({ annotationControl, workspaceId, tabId }: AnnotateButtonProps) {
  const isMarking = useSyncExternalStore(
    annotationControl.phase.subscribe,
    () => annotationControl.phase.getSnapshot() !== 'idle',
  );
  return (
    <BrowserBarButton
      label={isMarking ? 'Stop annotating' : 'Annotate page'}
      aria-pressed={isMarking}
      disabled={!workspaceId || !tabId}
      onClick={() => {
        if (!workspaceId || !tabId) return;
        if (!wasExplained) toast(HOW_TO_MARK);
        wasExplained = true;
        annotationControl.toggle(workspaceId, tabId);
      }}
    >
      <Icon icon={MessageSquarePlus} />
    </BrowserBarButton>
  );
}
