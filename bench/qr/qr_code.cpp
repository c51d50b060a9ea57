// Writes a text, or the access data of a Wi-Fi network, as a QR code for trying it with a scanner.
#include <QImage>
#include <iostream>

#include "cardfile/qr/Payloads.h"
#include "cardfile/qr/QrCode.h"

int main(int count, char** arguments) {
    using namespace mailer::qr;
    const bool isWifi = count == 5 && std::string_view(arguments[1]) == "--wifi";
    if (count != 3 && !isWifi) {
        std::cerr << "usage: qr_code TEXT FILE.png\n       qr_code --wifi SSID PASSWORD FILE.png\n";
        return 2;
    }
    const auto code = CreateQRCode(
        isWifi ? BuildPayload(PayloadKind::Wifi,
                              {.ssid = arguments[2], .password = arguments[3], .networkType = "WPA"})
               : arguments[1]);
    if (!code) {
        std::cerr << code.error().text << '\n';
        return 1;
    }
    const QrBitmap bitmap = code->ToBitmap(TQRCode::kQuietZone);
    const QImage image(bitmap.grey.data(), bitmap.side, bitmap.side, bitmap.side, QImage::Format_Grayscale8);
    std::cout << "version " << code->GetTypeNumber() << '\n';
    return image.scaled(image.size() * 4).save(QString::fromLocal8Bit(arguments[count - 1])) ? 0 : 1;
}
