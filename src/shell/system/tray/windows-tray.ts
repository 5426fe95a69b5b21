/*
 * Supplies the PowerShell script that keeps an icon beside the clock and talks with its starter in
 * lines. Each line on standard input is a JSON object, and Set-Part changes just the parts it
 * names: icon, tooltip, menu or notice. The script answers on standard output with `shown`,
 * `clicked` and a place, `chosen` and an entry's number, or `noticed`. Each timer tick takes the
 * lines that have come, then, once it has pictures, checks the theme, so a new taskbar colour
 * needs no line. `$state` keeps the pictures and the pending read between ticks. End of input ends
 * the program.
 */
import type { TrayProgram } from "./program-tray.ts";

/**
 * Contains no double quotation marks, which would need escaping on the command line. In a handler, `$this` is the
 * object and `$_` the event.
 */
const SCRIPT = String.raw`
$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
Add-Type -AssemblyName System.Windows.Forms
Add-Type -AssemblyName System.Drawing

$theme = 'HKEY_CURRENT_USER\Software\Microsoft\Windows\CurrentVersion\Themes\Personalize'
$icon = New-Object System.Windows.Forms.NotifyIcon
$icon.ContextMenuStrip = New-Object System.Windows.Forms.ContextMenuStrip
$state = @{ picture = $null; line = $null }
$pictures = @{}

function Say($words) { [Console]::Out.WriteLine($words) }

# Each is made once: the system keeps what it has drawn until this program ends.
function Get-Picture($png) {
  if (-not $pictures[$png]) {
    $side = [System.Windows.Forms.SystemInformation]::SmallIconSize.Width
    $stream = [System.IO.MemoryStream]::new([Convert]::FromBase64String($png))
    $small = [System.Drawing.Bitmap]::new($side, $side)
    $canvas = [System.Drawing.Graphics]::FromImage($small)
    $canvas.InterpolationMode = 'HighQualityBicubic'
    $canvas.DrawImage([System.Drawing.Image]::FromStream($stream), 0, 0, $side, $side)
    $canvas.Dispose()
    $pictures[$png] = [System.Drawing.Icon]::FromHandle($small.GetHicon())
  }
  $pictures[$png]
}

# The taskbar is dark unless the person has chosen otherwise, which they may do at any time.
function Show-Icon {
  $isLight = [Microsoft.Win32.Registry]::GetValue($theme, 'SystemUsesLightTheme', 0)
  $png = if ($isLight) { $state.picture.black } else { $state.picture.white }
  $picture = Get-Picture $png
  if ($icon.Icon -ne $picture) { $icon.Icon = $picture }
}

function Add-Entries($list, $entries) {
  foreach ($entry in $entries) {
    if ($null -eq $entry.label) {
      [void]$list.Add((New-Object System.Windows.Forms.ToolStripSeparator))
      continue
    }
    $item = New-Object System.Windows.Forms.ToolStripMenuItem
    # A single one would mark the next letter as the entry's key.
    $item.Text = $entry.label.Replace('&', '&&')
    $item.Enabled = $entry.enabled
    $item.Tag = $entry.number
    if ($entry.items) { Add-Entries $item.DropDownItems $entry.items }
    else { $item.add_Click({ Say ('chosen ' + $this.Tag) }) }
    [void]$list.Add($item)
  }
}

function Set-Part($part) {
  if ($part.icon) {
    $state.picture = $part.icon
    Show-Icon
    $icon.Visible = $true
    Say 'shown'
  }
  if ($null -ne $part.tooltip) {
    # More than the system takes is an error.
    $icon.Text = $part.tooltip.Substring(0, [Math]::Min(63, $part.tooltip.Length))
  }
  if ($null -ne $part.menu) {
    $icon.ContextMenuStrip.Items.Clear()
    Add-Entries $icon.ContextMenuStrip.Items $part.menu
  }
  if ($part.notice.body) { $icon.ShowBalloonTip(10000, $part.notice.title, $part.notice.body, 'None') }
}

$icon.add_MouseClick({
  if ($_.Button -ne 'Left') { return }
  $at = [System.Windows.Forms.Cursor]::Position
  $scale = [System.Drawing.Graphics]::FromHwnd([IntPtr]::Zero).DpiX / 96
  Say ('clicked {0} {1} 1 1' -f [int]($at.X / $scale), [int]($at.Y / $scale))
})
$icon.add_BalloonTipClicked({ Say 'noticed' })

# Nothing can be awaited beside the windows, so a clock looks whether a line has come.
$reader = [System.IO.StreamReader]::new([Console]::OpenStandardInput())
$state.line = $reader.ReadLineAsync()
$clock = New-Object System.Windows.Forms.Timer
$clock.Interval = 200
$clock.add_Tick({
  while ($state.line.IsCompleted) {
    # Whoever wanted the icon has ended.
    if ($null -eq $state.line.Result) { [System.Windows.Forms.Application]::Exit(); return }
    Set-Part (ConvertFrom-Json $state.line.Result)
    $state.line = $reader.ReadLineAsync()
  }
  if ($state.picture) { Show-Icon }
})
# In place of a window that tells the person of a fault in here.
[System.Windows.Forms.Application]::add_ThreadException({
  [Console]::Error.WriteLine($_.Exception)
  [System.Windows.Forms.Application]::Exit()
})
$clock.Start()
[System.Windows.Forms.Application]::Run()
$icon.Dispose()
`;

/** Without the input format, PowerShell itself would read the input meant for the script. */
const WORDS = ["-NoProfile", "-STA", "-InputFormat", "None", "-Command", SCRIPT];

/**
 * `-Command` has to stay last, since PowerShell takes the words after it as the script. Places are
 * divided by the screen's scale: at 144 DPI the scale is 1.5, so a click at 1500, 900 is told as
 * `clicked 1000 600 1 1`. A label `Cut & paste` goes in as `Cut && paste`, an entry without a
 * label becomes a line between entries, and one with entries of its own opens them and never says
 * `chosen`. An empty menu clears the old one, whereas a missing one leaves it. A fault in a
 * handler goes to standard error and ends the program.
 */
export const WINDOWS_TRAY: TrayProgram = { program: "powershell.exe", words: WORDS };
