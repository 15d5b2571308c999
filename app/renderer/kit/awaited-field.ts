import { createContext } from 'react';

/** Says to a page's main text field, as it is drawn, whether the user has begun to write in it already. */
export const AwaitedField = createContext<() => boolean>(() => false);
