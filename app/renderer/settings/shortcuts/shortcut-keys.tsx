import { Fragment } from 'react';
import type { KeyCap } from '../../services/platform/system-words';
import { capName } from './shortcut-rows';

/** Keys as they are printed; read out as one name. */
export function ShortcutKeys({ caps }: { caps: readonly KeyCap[] }) {
  return (
    <span role="img" aria-label={caps.map(capName).join(' plus ')} className="shortcut-keys">
      {caps.map(({ label }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two caps may say the same
        <Fragment key={index}>
          {index > 0 && <span>+</span>}
          <kbd>{label}</kbd>
        </Fragment>
      ))}
    </span>
  );
}
