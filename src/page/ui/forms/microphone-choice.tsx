import { useState } from "preact/hooks";
import { ChoiceMenu } from "../surfaces/popup.tsx";
import { text } from "../text.ts";

interface MicrophoneProps {
  /** "" for the one that the system prefers. */
  chosen: string;
  choose: (id: string) => void;
}

/** The microphones of this machine. The browser names them only to whoever listens, so the menu does so for a moment. */
export function MicrophoneChoice({ chosen, choose }: MicrophoneProps) {
  const [devices, setDevices] = useState<readonly MediaDeviceInfo[]>([]);
  const look = async () => {
    if (devices.length > 0) return;
    const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
    const found = await navigator.mediaDevices.enumerateDevices();
    for (const track of stream.getTracks()) track.stop();
    setDevices(found.filter(({ kind, deviceId }) => kind === "audioinput" && deviceId !== "default"));
  };
  const choices = devices.map(({ deviceId, label }) => ({ value: deviceId, label }));
  const isNamed = chosen === "" || choices.some(({ value }) => value === chosen);
  return (
    // Without a microphone the menu offers none.
    <span onClickCapture={() => void look().catch(() => {})}>
      <ChoiceMenu
        name={text("Microfone", "Microphone")}
        class="quiet"
        choices={[
          { value: "", label: text("Padrão do sistema", "System default") },
          ...(isNamed ? [] : [{ value: chosen, label: text("Outro microfone", "Another microphone") }]),
          ...choices,
        ]}
        chosen={chosen}
        choose={choose}
      />
    </span>
  );
}
