import { useEffect, useRef, useState } from 'react';
import type { OwnFilesAnswer } from '../../../features/project-source/contract/git-actions';
import { ConfirmDialog } from '../../kit';
import { useLastShown } from '../../kit/use-last-shown';

/** So many names can be read; git itself has taken more along than anybody reads. */
const MOST_NAMES = 60;

interface AskedFiles {
  ownFiles: string[];
  /** They lie in the project's own folder, and stay there. */
  isProjectFolder?: boolean;
}

interface Question extends AskedFiles {
  /** Null when the user wants nothing to happen. */
  answer(said: OwnFilesAnswer | null): void;
}

function listNames(names: readonly string[]): string {
  const others = names.length - MOST_NAMES;
  const shown = names.slice(0, MOST_NAMES).join(', ');
  return others > 0 ? `${shown} and ${others} more` : shown;
}

/** Asks before files that the user himself has begun are committed for others. */
export function useOwnFilesQuestion() {
  const [question, setQuestion] = useState<Question | null>(null);
  const shown = useLastShown(question ?? undefined);
  const waiting = useRef<Question | null>(null);
  // Whoever asked for a place that is left must not wait for ever.
  useEffect(() => () => waiting.current?.answer(null), []);

  const ask = (files: AskedFiles): Promise<OwnFilesAnswer | null> =>
    new Promise((resolve) => {
      const asked: Question = {
        ...files,
        answer(said) {
          waiting.current = null;
          setQuestion(null);
          resolve(said);
        },
      };
      waiting.current = asked;
      setQuestion(asked);
    });

  const { ownFiles: names = [], isProjectFolder, answer } = shown ?? {};
  const say = (takesAlong: boolean) => () => answer?.({ names, takesAlong });
  const common = { open: question !== null, intent: 'primary' as const };
  const dialog = isProjectFolder ? (
    <ConfirmDialog
      {...common}
      title="Commit your project folder first?"
      description={`This chat has changed nothing yet. Syncing commits and sends what you have changed in your project folder: ${listNames(names)}.`}
      confirmLabel="Commit and sync"
      onCancel={() => answer?.(null)}
      onConfirm={say(true)}
    />
  ) : (
    <ConfirmDialog
      {...common}
      title="Take your own files along?"
      description={`They came from your project folder, and this chat hasn't changed them: ${listNames(names)}.`}
      secondaryActionLabel="Leave out"
      onSecondaryAction={say(false)}
      confirmLabel="Take along"
      onCancel={() => answer?.(null)}
      onConfirm={say(true)}
    />
  );
  return { ask, dialog: shown ? dialog : null };
}
