import { useEffect, useState } from 'react';

interface Validation {
  name: string;
  error: string | null;
}

/** What this computer says about a folder of this name. */
export function useProjectNameValidation(name: string): {
  error: string | null;
  isPending: boolean;
} {
  const [validation, setValidation] = useState<Validation | null>(null);
  useEffect(() => {
    let isWanted = true;
    const validate = async () => {
      const error = (await window.DesktopBridge?.session.validateProjectName(name)) ?? null;
      if (isWanted) setValidation({ name, error });
    };
    // The main process looks at the name once more when it makes the folder.
    validate().catch(() => isWanted && setValidation({ name, error: null }));
    return () => {
      isWanted = false;
    };
  }, [name]);
  return { error: validation?.error ?? null, isPending: validation?.name !== name };
}
