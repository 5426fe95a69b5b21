import { useState } from "preact/hooks";
import { text } from "../../language.ts";
import { ChoiceMenu } from "../surfaces/popup.tsx";

interface MicrophoneProps {
  /** "" for the system's default. */
  chosen: string;
  choose: (id: string) => void;
}

/**
 * Selects a microphone. The browser only tells their names while one is in use, so opening the menu uses one for a
 * moment.
 */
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
    // Without a microphone the list stays empty.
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
