import type { ComponentType } from "preact";
import { useEffect, useState } from "preact/hooks";

interface LoadedProps<Props> {
  load: () => Promise<{ default: ComponentType<Props> }>;
  props: Props;
}

/** Renders a component whose code is loaded when it is first opened. */
export function Loaded<Props extends object>({ load, props }: LoadedProps<Props>) {
  const [loaded, setLoaded] = useState<{ default: ComponentType<Props> }>();
  useEffect(() => {
    void load().then(setLoaded);
  }, [load]);
  if (!loaded) return null;
  const Component = loaded.default;
  return <Component {...props} />;
}
