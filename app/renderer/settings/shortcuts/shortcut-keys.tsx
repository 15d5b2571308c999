import { Fragment } from 'react';
import type { KeyCap } from '../../services/platform/system-terms';
import { getKeyCapName } from './shortcut-rows';

/** Shows keys with the labels that they have on a keyboard. Screen readers read them as one name. */
export function ShortcutKeys({ caps }: { caps: readonly KeyCap[] }) {
  return (
    <span role="img" aria-label={caps.map(getKeyCapName).join(' plus ')} className="shortcut-keys">
      {caps.map(({ label }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two keys can have the same label
        <Fragment key={index}>
          {index > 0 && <span>+</span>}
          <kbd>{label}</kbd>
        </Fragment>
      ))}
    </span>
  );
}
