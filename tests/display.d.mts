export function openDisplay(): Promise<() => void>;
