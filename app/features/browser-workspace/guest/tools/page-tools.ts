/**
 * The functions in a page that the tools of agents use. The main process loads this script into the isolated world of
 * Vostrel's own scripts when a tool is called for the first time.
 */
import type { PageTools } from '../../contract/page-tools';
import { readFieldValueIfDifferent } from './check-typed-text';
import { unblockClicksAndDescribeObstacle } from './click-guard';
import { pasteIntoFocusedField } from './focused-field';
import { probeLocator } from './probe-locator';
import { restorePageElementsFromSnapshots } from './remembered-elements';
import { selectOptions } from './select-options';
import { setFormFieldValue } from './set-value';
import { snapshot } from './snapshot';

declare global {
  var __vostrelPageTools: PageTools;
}

globalThis.__vostrelPageTools = {
  snapshot,
  recall: restorePageElementsFromSnapshots,
  probe: probeLocator,
  endPress: unblockClicksAndDescribeObstacle,
  readBack: readFieldValueIfDifferent,
  select: selectOptions,
  setValue: setFormFieldValue,
  paste: pasteIntoFocusedField,
  readiness: () => ({
    readyState: document.readyState,
    resources: performance.getEntriesByType('resource').length,
  }),
};
