/*
 * Shows the version in use and, where the app updates itself, a box for the present state of the
 * update. State picks the title, detail and controls by the status from the store, and Box gives
 * them a common frame. The buttons only send a request to the host; what happens next is seen
 * through the store, not through the answer.
 */
import type { ComponentChildren } from "preact";
import { updatesOf } from "../../store/updates.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Mark } from "../../ui/mark.tsx";
import { percentText } from "../../words/amounts.ts";
import { texts } from "./texts.ts";
import "./updates.css";

/** The present version, and updates. */
export default function Updates() {
  const { updatesItself, version } = useWorkbench().host.bootstrap;
  return (
    <>
      <p class="this-version">{texts.current(version)}</p>
      {updatesItself ? <State /> : <p class="dim">{texts.never()}</p>}
    </>
  );
}

function State() {
  const { host, sessions } = useWorkbench();
  const { status, version, progress, error } = updatesOf(host).value;
  // Serves both the first try and the retry after an error. The answer is dropped, since progress
  // and failure are read from the status.
  const install = () => void host.request("app/updates/install");
  // The store may have no version, and the texts need a string.
  const name = version ?? "";
  switch (status) {
    case "idle":
      return <Box title={texts.none()} detail={texts.noneDetail()} />;
    case "available": {
      const { running } = sessions.now.value;
      // With nothing running the second entry is false, and the filter drops it so that "false" is
      // not joined into the sentence. With 2 running, both sentences appear, separated by a space.
      const detail = [texts.restarts(), running > 0 && texts.interrupts(running)].filter(Boolean).join(" ");
      return (
        <Box title={texts.available(name)} detail={detail}>
          <button type="button" class="button main" onClick={install}>
            {texts.install()}
          </button>
        </Box>
      );
    }
    // Missing progress counts as 0. The percentage has its live announcements off, because Box is
    // a status region and would otherwise have each step read out.
    case "downloading":
      return (
        <Box title={texts.downloading(name)} detail={texts.goOn()}>
          <span class="number" aria-live="off">
            {percentText(progress ?? 0)}
          </span>
          <progress aria-label={texts.progress()} value={progress ?? 0} max={100} />
        </Box>
      );
    case "installing":
      return (
        <Box title={texts.installing(name)} detail={texts.willRestart()}>
          <Mark state="runs" />
        </Box>
      );
    // An error that came without a kind is told as a failed installation.
    case "error":
      return (
        <Box title={texts.failed(name)} detail={texts.failure(error ?? "install")}>
          <button type="button" class="button quiet" onClick={install}>
            {texts.again()}
          </button>
        </Box>
      );
  }
}

interface BoxProps {
  title: string;
  detail: string;
  children?: ComponentChildren;
}

const Box = ({ title, detail, children }: BoxProps) => (
  <div class="update-state" role="status">
    <b>{title}</b>
    <p>{detail}</p>
    {children}
  </div>
);
