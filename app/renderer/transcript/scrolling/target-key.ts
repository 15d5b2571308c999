import { createContext } from 'react';

/** What was looked for is outlined for a moment: a row, or a prompt that stands in one. */
export const TargetKeyContext = createContext<string | null>(null);
