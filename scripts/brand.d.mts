export function brandConstant(): { __BRAND__: string };
