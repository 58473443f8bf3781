import { powerShell, runCommand } from "./command.ts";

/** The registry holds the key as only this user's Windows account can read it. */
const readOrCreateKey = `
$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName System.Security
$place = 'HKCU:\\Software\\' + $env:KEY_APPLICATION
$name = 'StringEncryptionKey'
if (!(Test-Path $place)) { [void](New-Item $place) }
$stored = (Get-Item $place).GetValue($name)
if ($stored) {
  $key = [Security.Cryptography.ProtectedData]::Unprotect($stored, $null, 'CurrentUser')
} else {
  $key = New-Object byte[] 32
  [Security.Cryptography.RandomNumberGenerator]::Create().GetBytes($key)
  $stored = [Security.Cryptography.ProtectedData]::Protect($key, $null, 'CurrentUser')
  [void](New-ItemProperty $place -Name $name -PropertyType Binary -Value $stored)
}
[Convert]::ToBase64String($key)`;

/** On a slow computer that has just started PowerShell alone can take half a minute, and nothing is held up by it. */
const LIMIT_MS = 5 * 60_000;

/** The application's key of the Windows data protection; made at the first call. */
export async function dataProtectionKey(application: string): Promise<Buffer> {
  const result = await runCommand(powerShell(readOrCreateKey, { KEY_APPLICATION: application }), LIMIT_MS);
  if (result?.code !== 0) throw new Error("Windows did not give the key");
  return Buffer.from(result.output, "base64");
}
