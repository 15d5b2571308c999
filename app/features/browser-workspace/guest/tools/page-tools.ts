/**
 * What agents' tools do in a page. The main process brings it there with the first call, into the
 * world of our own scripts.
 */
import type { PageTools } from '../../contract/page-tools';
import { pasteText } from './focused-field';
import { endPress } from './press-guard';
import { probeLocator } from './probe-locator';
import { readBack } from './read-back';
import { recallElements } from './remembered-elements';
import { selectOptions } from './select-options';
import { setValue } from './set-value';
import { snapshot } from './snapshot';

declare global {
  var __vostrelPageTools: PageTools;
}

globalThis.__vostrelPageTools = {
  snapshot,
  recall: recallElements,
  probe: probeLocator,
  endPress,
  readBack,
  select: selectOptions,
  setValue,
  paste: pasteText,
  readiness: () => ({
    readyState: document.readyState,
    resources: performance.getEntriesByType('resource').length,
  }),
};
