import {
  type BrowserAnnotationAction,
  type BrowserAnnotationCancelScope,
  type BrowserAnnotationGuestCancel,
  type BrowserAnnotationGuestState,
  type BrowserAnnotationGuestSubmit,
  type BrowserAnnotationMarker,
  type BrowserAnnotationPickRequest,
  type BrowserAnnotationRect,
  type BrowserAnnotationTarget,
  type BrowserAnnotationViewport,
  BROWSER_ANNOTATION_LIMITS as LIMITS,
} from './annotations';

/**
 * Each side reads what it receives with these: a new record of the known members alone, or null for a
 * message that it then treats as never sent.
 */

const record = (value: unknown): Record<string, unknown> | null =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : null;

const bounded = (value: unknown, most: number, mayBeEmpty = false): value is string =>
  typeof value === 'string' && value.length <= most && (mayBeEmpty || value !== '');

const validId = (value: unknown): value is string => bounded(value, LIMITS.idChars);

const validComment = (value: unknown): value is string => bounded(value, LIMITS.commentChars, true);

const validCapacity = (value: unknown): value is number =>
  Number.isInteger(value) && Number(value) >= 0 && Number(value) <= LIMITS.annotations;

const validTheme = (value: unknown): value is 'light' | 'dark' =>
  value === 'light' || value === 'dark';

const isAction = (value: unknown): value is BrowserAnnotationAction =>
  value === 'create' || value === 'update' || value === 'delete';

function payloadFits(value: unknown): boolean {
  try {
    return new TextEncoder().encode(JSON.stringify(value)).length <= LIMITS.payloadBytes;
  } catch {
    return false;
  }
}

const message = (value: unknown) => (payloadFits(value) ? record(value) : null);

const isSize = (value: unknown): value is number =>
  Number.isFinite(value) && Number(value) > 0 && Number(value) <= LIMITS.maxViewportDimension;

export function validateViewport(value: unknown): BrowserAnnotationViewport | null {
  const { width, height } = record(value) ?? {};
  return isSize(width) && isSize(height) ? { width, height } : null;
}

export function validateRectCoordinates(
  value: unknown,
  limit: number,
  isSigned = false,
): BrowserAnnotationRect | null {
  const { x, y, width, height } = record(value) ?? {};
  const isPlace = (place: unknown): place is number =>
    Number.isFinite(place) && Math.abs(Number(place)) <= limit && (isSigned || Number(place) >= 0);
  if (!isPlace(x) || !isPlace(y) || !isSize(width) || !isSize(height)) return null;
  return width * height <= LIMITS.maxCaptureArea ? { x, y, width, height } : null;
}

/** Places on the screen are rounded now and then. */
const TOLERANCE = 1;

export function validateRect(
  value: unknown,
  viewport?: BrowserAnnotationViewport,
): BrowserAnnotationRect | null {
  const rect = validateRectCoordinates(value, LIMITS.maxViewportDimension);
  if (!rect || !viewport) return rect;
  const isInside =
    rect.x + rect.width <= viewport.width + TOLERANCE &&
    rect.y + rect.height <= viewport.height + TOLERANCE;
  return isInside ? rect : null;
}

export function validateTarget(
  value: unknown,
  viewport?: BrowserAnnotationViewport,
): BrowserAnnotationTarget | null {
  const target = record(value) ?? {};
  const rect = validateRect(target.rect, viewport);
  const { kind, id, selector, tag, role, name, textPreview, row } = target;
  if (!rect || !validId(id)) return null;
  if (kind === 'region') {
    const documentRect = validateRectCoordinates(
      target.documentRect,
      LIMITS.maxDocumentCoordinate,
      true,
    );
    return documentRect && { kind, id, rect, documentRect };
  }
  const isElement =
    kind === 'element' &&
    bounded(selector, LIMITS.selectorChars) &&
    bounded(tag, LIMITS.tagChars) &&
    bounded(role, LIMITS.roleChars, true) &&
    bounded(name, LIMITS.nameChars, true) &&
    bounded(textPreview, LIMITS.textChars, true) &&
    (row === undefined || bounded(row, LIMITS.nameChars));
  if (!isElement) return null;
  return { kind, id, rect, selector, tag, role, name, textPreview, ...(row && { row }) };
}

/** All or nothing: one bad entry, or two for one target, refuse the list. */
function validateList<Entry>(
  value: unknown,
  read: (entry: unknown) => Entry | null,
  idOf: (entry: Entry) => string,
): Entry[] | null {
  if (!Array.isArray(value) || value.length > LIMITS.annotations) return null;
  const entries = value.map(read).filter((entry) => entry !== null);
  return new Set(entries.map(idOf)).size === value.length ? entries : null;
}

export const validateTargets = (value: unknown): BrowserAnnotationTarget[] | null =>
  validateList(
    value,
    (target) => validateTarget(target),
    ({ id }) => id,
  );

function validateComments(
  value: unknown,
  targets: readonly BrowserAnnotationTarget[],
): Record<string, string> | null {
  const comments = value === undefined ? {} : record(value);
  if (!comments) return null;
  const entries = Object.entries(comments);
  const isValid = ([id, comment]: [string, unknown]) =>
    validComment(comment) && targets.some((target) => target.id === id);
  // From entries, so that an id such as "__proto__" is a member like any other.
  return entries.every(isValid) ? (Object.fromEntries(entries) as Record<string, string>) : null;
}

/** For the messages that start an overlay or bring it up to date. */
export function validateGuestState(value: unknown): BrowserAnnotationGuestState | null {
  const { sessionId, theme, maxTargets, ...others } = message(value) ?? {};
  const targets = validateTargets(others.targets);
  const comments = targets && validateComments(others.comments, targets);
  if (!comments || !validId(sessionId) || !validTheme(theme) || !validCapacity(maxTargets)) {
    return null;
  }
  if (targets.length + maxTargets > LIMITS.annotations) return null;
  return { sessionId, theme, maxTargets, targets, comments };
}

function validateMarker(value: unknown): BrowserAnnotationMarker | null {
  const { source, target: marked, comment } = record(value) ?? {};
  const { workspaceId, tabId, documentId } = record(source) ?? {};
  const target = validateTarget(marked);
  if (!target || !validId(workspaceId) || !validId(tabId) || !validId(documentId)) return null;
  if (comment !== undefined && !validComment(comment)) return null;
  return {
    source: { workspaceId, tabId, documentId },
    target,
    ...(comment !== undefined && { comment }),
  };
}

export const validateMarkers = (value: unknown): BrowserAnnotationMarker[] | null =>
  validateList(value, validateMarker, ({ target }) => target.id);

export function validateCancelScope(value: unknown): BrowserAnnotationCancelScope | null {
  const { workspaceId, tabId, modeId, expectedDocumentId } = message(value) ?? {};
  if (!validId(workspaceId) || !validId(tabId) || !bounded(modeId, LIMITS.modeIdChars)) return null;
  if (expectedDocumentId === undefined) return { workspaceId, tabId, modeId };
  return validId(expectedDocumentId) ? { workspaceId, tabId, modeId, expectedDocumentId } : null;
}

/** For requests to pick and to sync. */
export function validatePickBase(value: unknown): BrowserAnnotationPickRequest | null {
  const scope = validateCancelScope(value);
  const { revision, theme, maxTargets, ...others } = record(value) ?? {};
  const targets = validateMarkers(others.targets);
  if (!scope || !targets || !validTheme(theme) || !validCapacity(maxTargets)) return null;
  if (!Number.isSafeInteger(revision) || Number(revision) < 0) return null;
  if (targets.length + maxTargets > LIMITS.annotations) return null;
  return { ...scope, revision: Number(revision), theme, maxTargets, targets };
}

export function validateGuestCancelMessage(value: unknown): BrowserAnnotationGuestCancel | null {
  const { sessionId } = message(value) ?? {};
  return validId(sessionId) ? { sessionId } : null;
}

export function validateGuestSubmitMessage(value: unknown): BrowserAnnotationGuestSubmit | null {
  const { sessionId, action = 'create', comment = '', ...others } = message(value) ?? {};
  const viewport = validateViewport(others.viewport);
  const target = viewport && validateTarget(others.target, viewport);
  if (!target || !validId(sessionId) || !isAction(action) || !validComment(comment)) return null;
  return { sessionId, target, viewport, action, comment };
}
