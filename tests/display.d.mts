export function openDisplay(...options: string[]): Promise<() => void>;
