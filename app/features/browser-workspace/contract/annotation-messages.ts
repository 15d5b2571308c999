/*
 * Turns values of unknown type into typed annotation messages by checking them piece by piece.
 * Small guards compare single values with `LIMITS`, and larger validators build on them:
 * rectangles go into targets, targets into markers, and lists of these into whole messages. Whole
 * messages pass through `asMessage`, which also limits their serialized size, while nested parts
 * use `asRecord`. Input that isn't an object is replaced by `{}`, so its properties are undefined
 * and the checks of required properties reject it. No state is kept between calls.
 */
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
 * Validators for the messages between the window, the main process and guest pages. Each returns a new object with
 * only the known properties, or null if the message is invalid.
 */

const asRecord = (value: unknown): Record<string, unknown> | null =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : null;

/**
 * The length is counted in UTF-16 code units, not bytes. An empty string fails unless `canBeEmpty`
 * is set, so IDs can't be empty but comments can.
 */
const isStringUpTo = (value: unknown, maxLength: number, canBeEmpty = false): value is string =>
  typeof value === 'string' && value.length <= maxLength && (canBeEmpty || value !== '');

const isValidId = (value: unknown): value is string => isStringUpTo(value, LIMITS.idChars);

const isValidComment = (value: unknown): value is string =>
  isStringUpTo(value, LIMITS.commentChars, true);

/**
 * Zero is valid and means that no further annotation can be added. `Number.isInteger` already
 * rejects numeric strings, so `Number()` converts nothing here and only satisfies the type
 * checker.
 */
const isValidCapacity = (value: unknown): value is number =>
  Number.isInteger(value) && Number(value) >= 0 && Number(value) <= LIMITS.annotations;

const isValidTheme = (value: unknown): value is 'light' | 'dark' =>
  value === 'light' || value === 'dark';

const isAction = (value: unknown): value is BrowserAnnotationAction =>
  value === 'create' || value === 'update' || value === 'delete';

/**
 * Measures encoded bytes, because a character can take several: "é" has length 1 but counts as 2
 * bytes.
 */
function payloadFits(value: unknown): boolean {
  try {
    return new TextEncoder().encode(JSON.stringify(value)).length <= LIMITS.payloadBytes;
  } catch {
    // `JSON.stringify` throws on circular references and BigInt values, which therefore count as
    // not fitting.
    return false;
  }
}

const asMessage = (value: unknown) => (payloadFits(value) ? asRecord(value) : null);

/**
 * Fractions are allowed, but zero, NaN, infinity and numeric strings are not.
 */
const isSize = (value: unknown): value is number =>
  Number.isFinite(value) && Number(value) > 0 && Number(value) <= LIMITS.maxViewportDimension;

export function validateViewport(value: unknown): BrowserAnnotationViewport | null {
  const { width, height } = asRecord(value) ?? {};
  return isSize(width) && isSize(height) ? { width, height } : null;
}

/**
 * `limit` applies only to `x` and `y`. The width and height always have to pass `isSize`, even for
 * document coordinates.
 */
export function validateRectCoordinates(
  value: unknown,
  limit: number,
  isSigned = false,
): BrowserAnnotationRect | null {
  const { x, y, width, height } = asRecord(value) ?? {};
  const isCoordinate = (coordinate: unknown): coordinate is number =>
    Number.isFinite(coordinate) &&
    Math.abs(Number(coordinate)) <= limit &&
    (isSigned || Number(coordinate) >= 0);
  if (!isCoordinate(x) || !isCoordinate(y) || !isSize(width) || !isSize(height)) return null;
  // Two valid sides can still make too large an area: 16000 × 250 is exactly 4,000,000 and passes,
  // but 16000 × 251 doesn't.
  return width * height <= LIMITS.maxCaptureArea ? { x, y, width, height } : null;
}

/** Allows a rectangle to exceed the viewport by one pixel, because positions on the screen may have been rounded. */
const TOLERANCE = 1;

export function validateRect(
  value: unknown,
  viewport?: BrowserAnnotationViewport,
): BrowserAnnotationRect | null {
  const rect = validateRectCoordinates(value, LIMITS.maxViewportDimension);
  if (!rect || !viewport) return rect;
  // Only the right and bottom edges need a check, because `x` and `y` can't be negative here. In a
  // viewport 800 wide, a rectangle at x = 700 may be 101 wide, but not 102.
  const isInside =
    rect.x + rect.width <= viewport.width + TOLERANCE &&
    rect.y + rect.height <= viewport.height + TOLERANCE;
  return isInside ? rect : null;
}

/** Validates an annotated element or area. If `viewport` is given, its rectangle must be inside the viewport. */
export function validateTarget(
  value: unknown,
  viewport?: BrowserAnnotationViewport,
): BrowserAnnotationTarget | null {
  const target = asRecord(value) ?? {};
  const rect = validateRect(target.rect, viewport);
  const { kind, id, selector, tag, role, name, textPreview, row } = target;
  if (!rect || !isValidId(id)) return null;
  if (kind === 'region') {
    // The area's position in the document may be negative, because right-to-left pages extend to the left of the
    // origin.
    const documentRect = validateRectCoordinates(
      target.documentRect,
      LIMITS.maxDocumentCoordinate,
      true,
    );
    return documentRect && { kind, id, rect, documentRect };
  }
  const isElement =
    kind === 'element' &&
    isStringUpTo(selector, LIMITS.selectorChars) &&
    isStringUpTo(tag, LIMITS.tagChars) &&
    isStringUpTo(role, LIMITS.roleChars, true) &&
    isStringUpTo(name, LIMITS.nameChars, true) &&
    isStringUpTo(textPreview, LIMITS.textChars, true) &&
    (row === undefined || isStringUpTo(row, LIMITS.nameChars));
  if (!isElement) return null;
  // `row` is left out entirely if it is undefined. It can't be an empty string at this point, so
  // the truthiness check loses nothing.
  return { kind, id, rect, selector, tag, role, name, textPreview, ...(row && { row }) };
}

/** Validates a list. Returns null if any entry is invalid, or if two entries have the same ID. */
function validateList<Entry>(
  value: unknown,
  validateEntry: (entry: unknown) => Entry | null,
  getId: (entry: Entry) => string,
): Entry[] | null {
  if (!Array.isArray(value) || value.length > LIMITS.annotations) return null;
  const entries = value.map(validateEntry).filter((entry) => entry !== null);
  // One comparison covers both failures, since an invalid entry is filtered out and a duplicate ID
  // collapses in the set. Three entries of which two share an ID give a size of 2, not 3, so the
  // result is null.
  return new Set(entries.map(getId)).size === value.length ? entries : null;
}

/**
 * The wrapper around `validateTarget` is needed because `map` also passes the index, which would
 * otherwise arrive as `viewport` and make entries after the first fail.
 */
export const validateTargets = (value: unknown): BrowserAnnotationTarget[] | null =>
  validateList(
    value,
    (target) => validateTarget(target),
    ({ id }) => id,
  );

/**
 * Missing comments count as none, and a target may lack a comment. A comment whose key matches no
 * target invalidates the whole record.
 */
function validateComments(
  value: unknown,
  targets: readonly BrowserAnnotationTarget[],
): Record<string, string> | null {
  const comments = value === undefined ? {} : asRecord(value);
  if (!comments) return null;
  const entries = Object.entries(comments);
  const isValid = ([id, comment]: [string, unknown]) =>
    isValidComment(comment) && targets.some((target) => target.id === id);
  // Unlike an assignment, `Object.fromEntries` doesn't change the prototype if an ID is "__proto__".
  return entries.every(isValid) ? (Object.fromEntries(entries) as Record<string, string>) : null;
}

/** Validates the messages with which the main process starts or updates the overlay of a guest page. */
export function validateGuestState(value: unknown): BrowserAnnotationGuestState | null {
  const { sessionId, theme, maxTargets, ...others } = asMessage(value) ?? {};
  const targets = validateTargets(others.targets);
  const comments = targets && validateComments(others.comments, targets);
  if (!comments || !isValidId(sessionId) || !isValidTheme(theme) || !isValidCapacity(maxTargets)) {
    return null;
  }
  // Existing and still possible annotations share one limit of 5: 3 targets with `maxTargets` 2
  // pass, 3 with 3 don't.
  if (targets.length + maxTargets > LIMITS.annotations) return null;
  return { sessionId, theme, maxTargets, targets, comments };
}

function validateMarker(value: unknown): BrowserAnnotationMarker | null {
  const { source, target: markedTarget, comment } = asRecord(value) ?? {};
  const { workspaceId, tabId, documentId } = asRecord(source) ?? {};
  const target = validateTarget(markedTarget);
  if (!target || !isValidId(workspaceId) || !isValidId(tabId) || !isValidId(documentId))
    return null;
  if (comment !== undefined && !isValidComment(comment)) return null;
  return {
    source: { workspaceId, tabId, documentId },
    target,
    ...(comment !== undefined && { comment }),
  };
}

/**
 * IDs must be unique across the whole list, even between markers from different tabs or documents.
 */
export const validateMarkers = (value: unknown): BrowserAnnotationMarker[] | null =>
  validateList(value, validateMarker, ({ target }) => target.id);

export function validateCancelScope(value: unknown): BrowserAnnotationCancelScope | null {
  const { workspaceId, tabId, modeId, expectedDocumentId } = asMessage(value) ?? {};
  if (!isValidId(workspaceId) || !isValidId(tabId) || !isStringUpTo(modeId, LIMITS.modeIdChars))
    return null;
  if (expectedDocumentId === undefined) return { workspaceId, tabId, modeId };
  return isValidId(expectedDocumentId) ? { workspaceId, tabId, modeId, expectedDocumentId } : null;
}

/** Validates the requests `pick` and `sync`, which have the same properties. */
export function validatePickBase(value: unknown): BrowserAnnotationPickRequest | null {
  // This call also measures the complete request, not just the scope, so `asRecord` is enough on
  // the next line.
  const scope = validateCancelScope(value);
  const { revision, theme, maxTargets, ...others } = asRecord(value) ?? {};
  const targets = validateMarkers(others.targets);
  if (!scope || !targets || !isValidTheme(theme) || !isValidCapacity(maxTargets)) return null;
  // Above the safe integer range, neighbouring integers can become equal, so revisions could no
  // longer be told apart.
  if (!Number.isSafeInteger(revision) || Number(revision) < 0) return null;
  if (targets.length + maxTargets > LIMITS.annotations) return null;
  return { ...scope, revision: Number(revision), theme, maxTargets, targets };
}

export function validateGuestCancelMessage(value: unknown): BrowserAnnotationGuestCancel | null {
  const { sessionId } = asMessage(value) ?? {};
  return isValidId(sessionId) ? { sessionId } : null;
}

export function validateGuestSubmitMessage(value: unknown): BrowserAnnotationGuestSubmit | null {
  // The defaults replace only undefined. An explicit null for `action` or `comment` is rejected
  // below.
  const { sessionId, action = 'create', comment = '', ...others } = asMessage(value) ?? {};
  const viewport = validateViewport(others.viewport);
  // The viewport has to be validated first, because the target's rectangle is checked against it.
  const target = viewport && validateTarget(others.target, viewport);
  if (!target || !isValidId(sessionId) || !isAction(action) || !isValidComment(comment))
    return null;
  return { sessionId, target, viewport, action, comment };
}
