import { useEffect, useState } from 'react';
import { newProjectFolders } from '../services/platform/main-process';

/** What this computer says against a folder of this name. */
export async function projectNameError(name: string): Promise<string | null> {
  const answer = newProjectFolders()?.validateProjectName(name);
  // The main process looks at the name once more when it makes the folder.
  return (await answer?.catch(() => null)) ?? null;
}

/** While a name is being looked at, what was said of the one before it stands. */
export function useProjectNameValidation(name: string): {
  error: string | null;
  isPending: boolean;
} {
  const [known, setKnown] = useState<{ name: string; error: string | null } | null>(null);
  useEffect(() => {
    let isWanted = true;
    void projectNameError(name).then((error) => isWanted && setKnown({ name, error }));
    return () => {
      isWanted = false;
    };
  }, [name]);
  return { error: known?.error ?? null, isPending: known?.name !== name };
}
