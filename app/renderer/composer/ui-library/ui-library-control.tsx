import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { listPromptsInRow } from '../../conversation/rows/steering-prompts';
import type { TranscriptRow, UserTranscriptRow } from '../../conversation/rows/transcript-row';
import { Button, ErrorBanner } from '../../kit';
import { ChatApiError } from '../../services/cloud/errors/chat-api-error';
import type { Project } from '../../services/cloud/projects/project';
import {
  canChooseProjectUiLibrary,
  type FoundationPolicy,
  loadFoundationPolicy,
  saveFoundationException,
} from './foundation-policy';
import { UiLibraryDialog } from './ui-library-dialog';
import './ui-library-control.css';

const FRESH_MS = 30_000;
const AGAIN_MS = 15_000;

const isUnanswered = (error: Error | null) => error !== null && !(error instanceof ChatApiError);

interface UiLibraryControlProps {
  projectId: string;
  /** Null until it is loaded. */
  project: Project | null;
  messages: readonly TranscriptRow[];
  /** Whether a turn is running. */
  busy: boolean;
}

/** Lets a project's owner choose a UI library other than the default. */
export function UiLibraryControl({ projectId, project, messages, busy }: UiLibraryControlProps) {
  const client = useQueryClient();
  const queryKey = ['foundation-policy', projectId];
  const prompt = messages.flatMap(listPromptsInRow).findLast(({ messageId }) => messageId !== null);
  const { data, error, refetch } = useQuery({
    queryKey,
    queryFn: () => loadFoundationPolicy(projectId),
    enabled: prompt !== undefined,
    staleTime: FRESH_MS,
    retry: false,
    // Repeats the request until the service responds. No error is shown, because the composer already says that there
    // is no connection.
    refetchInterval: ({ state }) => isUnanswered(state.error) && AGAIN_MS,
  });
  /** The prompt for which the dialog was opened. The choice is saved for this prompt, even if a newer one arrives. */
  const [source, setSource] = useState<UserTranscriptRow | null>(null);
  const [isOpen, setIsOpen] = useState(false);
  // Whether to reserve space for this control is decided only once, so that the transcript doesn't move while the chat
  // is open.
  const [reservesSpace] = useState(() => canChooseProjectUiLibrary(projectId, project));

  if (!prompt) return null;
  if (error && !isUnanswered(error)) {
    return (
      <ErrorBanner
        title="UI library settings are unavailable"
        action={{ label: 'Retry', onClick: () => void refetch() }}
      />
    );
  }
  if (!data?.can_change) return reservesSpace && <div className="ui-library" />;
  const choice = data.foundation_exception?.requested_library_or_stack ?? null;

  const confirm = async (library: string | null) => {
    const foundation_exception = await saveFoundationException(
      projectId,
      source?.messageId ?? '',
      library,
    );
    client.setQueryData<FoundationPolicy>(queryKey, { can_change: true, foundation_exception });
  };
  return (
    <div className="ui-library">
      <Button
        variant="ghost"
        size="xs"
        disabled={busy}
        onClick={() => {
          setSource(prompt);
          setIsOpen(true);
        }}
      >
        UI library: {choice ?? 'shadcn'}
      </Button>
      <span>Agents use this UI library for the project’s pages.</span>
      <UiLibraryDialog
        open={isOpen}
        onClose={() => setIsOpen(false)}
        currentChoice={choice}
        requestText={source?.content ?? ''}
        onConfirm={confirm}
      />
    </div>
  );
}
