/** As long as a browser that works may need on a computer that is busy or has just been switched on. */
export const PATIENCE = 60_000;

export class TookTooLong extends Error {}

/** Rejects when `promise` takes longer than `limit` milliseconds; a later result is ignored. */
export function within<T>(promise: Promise<T>, limit: number, what: string): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new TookTooLong(`${what} took longer than ${limit} ms.`)), limit);
    promise.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}

export const pause = (time: number): Promise<void> => new Promise((resolve) => setTimeout(resolve, time));
