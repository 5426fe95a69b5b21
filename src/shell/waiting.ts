/** Rejects when `promise` takes longer than `limit` milliseconds; a later result is ignored. */
export function within<T>(promise: Promise<T>, limit: number, what: string): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error(`${what} took longer than ${limit} ms.`)), limit);
    promise.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}

export const pause = (time: number): Promise<void> => new Promise((resolve) => setTimeout(resolve, time));
