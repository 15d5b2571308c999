import { useEffect, useState } from 'react';
import { getNewProjectFoldersApi } from '../services/platform/main-process';

/** Returns why a folder can't have this name, or null if it can. */
export async function findProjectNameError(name: string): Promise<string | null> {
  const answer = getNewProjectFoldersApi()?.validateProjectName(name);
  // If the request fails, the name counts as valid, because the main process validates it again when it creates the
  // folder.
  return (await answer?.catch(() => null)) ?? null;
}

/**
 * Validates a project's name while the user is typing. Returns the previous result until the new name has been
 * validated.
 */
export function useProjectNameValidation(name: string): {
  error: string | null;
  isPending: boolean;
} {
  const [lastValidation, setLastValidation] = useState<{
    name: string;
    error: string | null;
  } | null>(null);
  useEffect(() => {
    let isWanted = true;
    void findProjectNameError(name).then((error) => isWanted && setLastValidation({ name, error }));
    return () => {
      isWanted = false;
    };
  }, [name]);
  return { error: lastValidation?.error ?? null, isPending: lastValidation?.name !== name };
}
