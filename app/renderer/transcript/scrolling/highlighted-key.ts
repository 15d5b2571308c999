import { createContext } from 'react';

/** The key of the row or prompt that the user has searched for. It is highlighted for a moment. */
export const HighlightedKeyContext = createContext<string | null>(null);
